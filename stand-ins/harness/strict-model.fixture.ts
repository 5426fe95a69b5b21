// A simulated model server for all three protocols, which refuses everything that real ones refuse.
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { sniffImageMime } from "../../src/host/sessions/attachments/content-sniffer.ts";
import { imageSize } from "../../src/host/sessions/attachments/image-size.ts";
import { asArray, asRecord, type JsonRecord, str } from "../../src/shared/text/json-values.ts";

export type Dialect = "messages" | "completions" | "responses";

/**
 * Thought and text are sent before `ends` is looked at, and calls after it, so an answer with
 * `ends` never sends its calls.
 */
export interface StrictAnswer {
  thought?: string;
  text?: string;
  calls?: { id: string; name: string; args: JsonRecord }[];
  /**
   * After the text, the connection breaks or hangs, the server stops the model, or it reports an error of its own or of
   * the request or, in one protocol, an unusual end or the answer's limit.
   */
  ends?: "broken" | "never" | "refused" | "failed" | "faulted" | "given up" | "cut";
  /** In one protocol, the answer ends without a reason, but with the mark that follows each answer. */
  bare?: boolean;
}

/**
 * A number is a bare HTTP status; a string is an error message, with or without a status before
 * it.
 */
type Reply = StrictAnswer | number | string;

export interface StrictRequest {
  dialect: Dialect;
  body: JsonRecord;
  raw: string;
  /** The times when the request had arrived and when its answer was complete. */
  at: number;
  /**
   * Stays undefined for an answer that was refused, broken off or left hanging.
   */
  answeredAt?: number;
}

/** The context size that the harness is told, in tokens. */
const WINDOW = 128_000;
/**
 * Checked for completions and responses, but not for messages.
 */
const MAX_TOOLS = 128;
const MAX_PICTURE_SIDE = 8000;

/**
 * `answer` returns the model's answer to the n-th request, a status that refuses it, or the reason why it is not valid,
 * which may begin with a status other than 400.
 */
export async function startStrictModel(
  answer: (request: StrictRequest, count: number) => Reply | Promise<Reply>,
  window = WINDOW,
  charactersPerToken = 4,
) {
  // Holds only requests without faults. A faulty one goes to `refused` instead, under the index
  // that the next accepted request will get, and `answer` is not called for it.
  const requests: StrictRequest[] = [];
  const refused: string[] = [];
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const at = performance.now();
    const raw = Buffer.concat(chunks).toString();
    // The protocol follows from the end of the path, so /v1/chat/completions is "completions".
    const dialect = str(/(messages|completions|responses)$/.exec(str(request.url))?.[1]) as Dialect;
    const asked: StrictRequest = { dialect, body: JSON.parse(raw), raw, at };
    const faults = FAULTS[dialect](asked.body);
    // JSON.stringify writes a whole surrogate pair as the character itself and escapes only a lone
    // half. An escaped first half in the raw text therefore shows that a text was cut in the
    // middle of a character. The parsed body would no longer show the escape.
    if (/\\ud[89ab]../.test(raw)) faults.push("the JSON holds half a character");
    const tokens = raw.length / charactersPerToken;
    const { max_tokens, max_completion_tokens, max_output_tokens } = asked.body;
    const longest = Number(max_tokens ?? max_completion_tokens ?? max_output_tokens);
    // The requested answer length counts only when a test sets a smaller window. With a window of
    // 10,000, a body of 24,000 characters is 6,000 tokens at 4 each; with a limit of 5,000 the sum
    // is 11,000 and is refused. With the default window the body alone is compared.
    if (tokens + (window < WINDOW ? longest : 0) > window)
      faults.push(`This model's maximum context length is ${window} tokens`);
    refused.push(...faults.map((fault) => `request ${requests.length} (${dialect}): ${fault}`));
    // The client is told only the first fault. Without faults, the request is stored before
    // `answer` runs, and the count it gets starts at 0.
    const said = faults[0] ?? (await answer(asked, requests.push(asked) - 1));
    if (typeof said !== "object") {
      // 429 gives status 429 with the default message, "503: busy" gives 503 with "busy", and "too
      // long" gives 400 with that text. A fault from the checks takes the same way.
      const [, status = 400, message = "Come back later"] =
        /^(\d{3})?(?:: )?(.+)?$/s.exec(String(said)) ?? [];
      // A wait of 0 seconds lets a client that heeds the header retry at once, so tests do not
      // stand still.
      response.writeHead(Number(status), { "content-type": "application/json", "retry-after": "0" });
      response.end(JSON.stringify({ error: { message } }));
      return;
    }
    // From here on the status is already sent, so a failure can only show up inside the stream or
    // as a lost connection.
    response.writeHead(200, { "content-type": "text/event-stream" });
    // The harness is told the full window, so the usage is scaled to fill the same share of it.
    // With a window of 32,000, a request of 8,000 tokens is reported as 32,000 of 128,000.
    EVENTS[dialect](said, (event) => send(response, event), Math.ceil(tokens * (WINDOW / window)));
    // A `bare` answer still gets this mark, because only `ends` suppresses it.
    if (dialect === "completions" && !said.ends) response.write("data: [DONE]\n\n");
    const error = { code: said.ends === "failed" ? 502 : 400, message: "Provider returned error" };
    // The error arrives as one more event after the text, in the same form for each protocol; then
    // the response ends normally.
    if (said.ends === "failed" || said.ends === "faulted") send(response, { type: "error", error });
    // The short delay gives the events already written time to go out before the socket is
    // destroyed. "never" matches neither branch, so its response stays open until the client
    // leaves or close() runs.
    if (said.ends === "broken") setTimeout(() => response.destroy(), 20);
    else if (said.ends !== "never") {
      response.end(() => {
        asked.answeredAt = performance.now();
      });
    }
  });
  // Port 0 lets the system choose a free port. The address below can be read only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    /** The errors found in requests. */
    refused,
    async close() {
      // Hanging answers would otherwise keep their connections, and the server with them, open.
      server.closeAllConnections();
      server.close();
    },
  };
}

function send(response: ServerResponse, event: JsonRecord): void {
  response.write(`data: ${JSON.stringify(event)}\n\n`);
}

/**
 * Lets the checks walk through untyped JSON without throwing: what asArray does not accept counts
 * as an empty list, and an entry that asRecord does not accept as an empty record.
 */
const records = (value: unknown): JsonRecord[] => (asArray(value) ?? []).map((one) => asRecord(one) ?? {});

/**
 * Each check returns all faults it finds rather than stopping at the first, so one request can add
 * several entries to `refused`.
 */
const FAULTS: Record<Dialect, (body: JsonRecord) => string[]> = {
  messages({ messages, tools }) {
    const faults: string[] = [];
    const signatures = new Set<string>();
    const ids = new Set<unknown>();
    // The tool calls of the previous turn, which the current turn must answer.
    let open = new Set<unknown>();
    const turns = records(messages);
    for (const [index, { role, content }] of turns.entries()) {
      const blocks = records(content);
      if (role !== (index % 2 === 0 ? "user" : "assistant")) faults.push("the roles must alternate");
      const results = blocks.filter(({ type }) => type === "tool_result");
      // Equal numbers and known ids are both required. With no open calls, a single result is
      // already a fault.
      if (results.length !== open.size || !results.every(({ tool_use_id: id }) => open.has(id))) {
        faults.push("tool_use without tool_result immediately after, or the reverse");
      }
      // With n results, the first n blocks must all be results. A text before one result puts the
      // text in that range and fails, while a text after it passes.
      if (blocks.slice(0, results.length).some(({ type }) => type !== "tool_result")) {
        faults.push("results come first");
      }
      if (results.some((one) => one.is_error && records(one.content).some(({ type }) => type === "image"))) {
        faults.push('all content must be type "text" if "is_error" is true');
      }
      open = new Set(blocks.flatMap(({ type, id }) => (type === "tool_use" ? [id] : [])));
      // Ids must be new in the whole conversation, not only in their turn. The comparison has to
      // come before the next loop adds them, or each id would clash with itself.
      for (const id of open) if (ids.has(id) || !/^[\w-]+$/.test(str(id))) faults.push(`the id ${id}`);
      for (const id of open) ids.add(id);
      faults.push(...blocks.flatMap(({ type, name }) => (type === "tool_use" ? nameFault(name) : [])));
      // The contents of results are looked at too, so a blank text or a wrong picture inside a
      // result is found.
      for (const part of [...blocks, ...results.flatMap((result) => records(result.content))]) {
        if (part.type === "text" && str(part.text).trim() === "") faults.push("texts must be non-empty");
        // Collects whether signatures are there, not what they say. A mix of signed and unsigned
        // thoughts gives "string" and "undefined", two entries, which is the fault below; all
        // signed or all unsigned gives one.
        if (part.type === "thinking") signatures.add(typeof part.signature);
        const source = asRecord(part.source);
        if (source) faults.push(...pictureFault(str(source.media_type), str(source.data)));
      }
    }
    // Other servers with this protocol sign no thoughts.
    if (signatures.size > 1) faults.push("a thought without signature");
    if (turns.at(-1)?.role !== "user") faults.push("no server goes on with its own words");
    return [...faults, ...records(tools).flatMap((tool) => toolFault(tool.name, tool.input_schema))];
  },
  completions({ messages, tools }) {
    const faults: string[] = [];
    let open = new Set<unknown>();
    // The first message is left out of the checks, so index 0 here is the second message of the
    // request.
    const said = records(messages).slice(1);
    for (const [index, message] of said.entries()) {
      // Null is left to the later check, which accepts it from an assistant that makes calls.
      if (message.content !== null) faults.push(...blankFault(message.content));
      if (message.role === "tool") {
        // Deleting also catches a second result for the same call, since its id is gone by then.
        if (!open.delete(message.tool_call_id)) faults.push("a result without its call");
        continue;
      }
      if (open.size > 0) faults.push("tool_calls must be followed by their results");
      // Results have already left the loop by `continue`, so several in a row are allowed, and
      // either role may follow them.
      if (message.role === said[index - 1]?.role) faults.push("the roles must alternate");
      const calls = records(message.tool_calls);
      open = new Set(calls.map(({ id }) => id));
      faults.push(...calls.flatMap((call) => nameFault(asRecord(call.function)?.name)));
      if (message.role === "assistant" && calls.length === 0 && !message.content) faults.push("no content");
      for (const part of records(asArray(message.content))) {
        const [, type = "", data = ""] =
          /^data:(.+?);base64,(.*)$/s.exec(str(asRecord(part.image_url)?.url)) ?? [];
        if (part.type === "image_url") faults.push(...pictureFault(type, data));
      }
    }
    // A result may come last, provided that no call is still waiting.
    if (open.size > 0 || said.at(-1)?.role === "assistant") faults.push("the last word is the model's");
    return [
      ...[...faults, ...tooMany(tools)],
      ...records(tools).flatMap((tool) => {
        const { name, parameters } = asRecord(tool.function) ?? {};
        return toolFault(name, parameters);
      }),
    ];
  },
  responses({ input, tools }) {
    const faults: string[] = [];
    const items = records(input);
    const idsOf = (kind: string) => items.flatMap((item) => (item.type === kind ? [str(item.call_id)] : []));
    const [calls, results] = [idsOf("function_call"), idsOf("function_call_output")];
    if (new Set(calls).size !== calls.length || calls.some((id) => id.length > 64)) faults.push("call ids");
    // Sorting makes the order irrelevant: calls b, a and results a, b both give "a,b". A missing,
    // extra or repeated result makes the texts differ.
    if (calls.toSorted().join() !== results.toSorted().join()) faults.push("calls and results differ");
    for (const [index, item] of items.entries()) {
      if (item.type === "function_call") faults.push(...nameFault(item.name));
      faults.push(...blankFault(item.content ?? item.output));
      const next = items[index + 1];
      // A reasoning item at the very end fails as well, because there is no next item.
      if (item.type === "reasoning" && next?.type !== "function_call" && next?.role !== "assistant") {
        faults.push("reasoning without its required following item");
      }
      for (const part of records(asArray(item.output))) {
        const [, type = "", data = ""] = /^data:(.+?);base64,(.*)$/s.exec(str(part.image_url)) ?? [];
        if (part.type === "input_image") faults.push(...pictureFault(type, data));
      }
    }
    faults.push(...tooMany(tools));
    return [...faults, ...records(tools).flatMap((tool) => toolFault(tool.name, tool.parameters))];
  },
};

const blankFault = (text: unknown) =>
  typeof text === "string" && text.trim() === "" ? ["texts must be non-empty"] : [];

function pictureFault(type: string, data: string): string[] {
  const bytes = Buffer.from(data, "base64");
  const found = sniffImageMime(bytes);
  // The declared type must equal what the bytes show. The size is read only after that, and a
  // picture for which imageSize gives nothing counts as 0 by 0.
  if (found !== type) return [`a picture said to be ${type} is ${found}`];
  const { width, height } = imageSize(bytes, found) ?? { width: 0, height: 0 };
  return Math.max(width, height) > MAX_PICTURE_SIDE ? ["image dimensions exceed max allowed size"] : [];
}

const nameFault = (name: unknown) => (/^[\w-]{1,64}$/.test(str(name)) ? [] : [`the name ${name}`]);

function toolFault(name: unknown, schema: unknown): string[] {
  const { type, properties, anyOf, oneOf, allOf } = asRecord(schema) ?? {};
  // Combinations such as anyOf are refused only at the top level, whereas isOutdated searches all
  // nested parts.
  const isPlain =
    type === "object" && properties && !anyOf && !oneOf && !allOf && !isOutdated(asRecord(schema) ?? {});
  return [...nameFault(name), ...(isPlain ? [] : ["a schema that is no plain object"])];
}

/** Whether a schema contains a list without a description of its items, or a limit from an older version. */
function isOutdated(schema: JsonRecord): boolean {
  // The limit as `true` is the form of older JSON Schema drafts; later ones put the number itself
  // there.
  if ((schema.type === "array" && !asRecord(schema.items)) || schema.exclusiveMinimum === true) return true;
  // Anything asRecord does not accept becomes an empty record, which has no values and ends the
  // recursion.
  return Object.values(schema).some((part) => isOutdated(asRecord(part) ?? {}));
}

const tooMany = (tools: unknown) =>
  records(tools).length > MAX_TOOLS ? ["Invalid 'tools': array too long"] : [];

type Tell = (event: JsonRecord) => void;

const EVENTS: Record<Dialect, (answer: StrictAnswer, tell: Tell, tokens: number) => void> = {
  messages({ thought, text, calls = [], ends }, tell, input_tokens) {
    let index = 0;
    // Start, deltas and stop carry the same index. It rises only with the stop event, so the next
    // block gets the next number.
    const block = (content_block: JsonRecord, ...deltas: JsonRecord[]) => {
      tell({ type: "content_block_start", index, content_block });
      for (const delta of deltas) tell({ type: "content_block_delta", index, delta });
      tell({ type: "content_block_stop", index: index++ });
    };
    tell({ type: "message_start", message: { usage: { input_tokens, output_tokens: 1 } } });
    if (thought) {
      const signature = { type: "signature_delta", signature: "signed" };
      block({ type: "thinking", thinking: "" }, { type: "thinking_delta", thinking: thought }, signature);
    }
    if (text) block({ type: "text", text: "" }, { type: "text_delta", text });
    if (ends === "refused") tell({ type: "message_delta", delta: { stop_reason: "refusal" } });
    // No message_stop is sent in these cases; the request handler decides how the connection ends.
    if (ends) return;
    for (const { id, name, args } of calls) {
      const partial_json = JSON.stringify(args);
      block({ type: "tool_use", id, name, input: {} }, { type: "input_json_delta", partial_json });
    }
    tell({ type: "message_delta", delta: { stop_reason: "end_turn" }, usage: { output_tokens: 20 } });
    tell({ type: "message_stop" });
  },
  completions({ thought, text, calls = [], ends, bare }, tell, prompt_tokens) {
    const piece = (delta: JsonRecord, finish_reason: string | null = null) => {
      tell({ choices: [{ index: 0, delta, finish_reason }] });
    };
    const detail = { type: "reasoning.text", index: 0 };
    // Iterating a string goes by whole characters, so an emoji is not cut in two. The thought
    // arrives in many small events, each carrying it in two fields.
    for (const text of thought ?? "")
      piece({ reasoning_content: text, reasoning_details: [{ ...detail, text }] });
    if (thought) piece({ reasoning_details: [{ ...detail, signature: "signed" }] });
    // Some servers send a list of parts.
    if (text) piece({ content: thought ? [{ type: "text", text }] : text });
    if (ends === "refused") piece({}, "content_filter");
    if (ends === "given up") piece({}, "insufficient_system_resource");
    if (ends === "cut") piece({}, "length");
    if (ends) return;
    // Some servers number all calls 0.
    for (const { id, name, args } of calls) {
      // With the same index for all calls, only the id tells them apart. A client that joins
      // arguments by index would mix them up.
      piece({ tool_calls: [{ index: 0, id, function: { name, arguments: JSON.stringify(args) } }] });
    }
    if (!bare) piece({}, "stop");
    // The usage comes in a piece of its own with no choices, so clients must accept an empty list.
    tell({ choices: [], usage: { prompt_tokens, completion_tokens: 20 } });
  },
  responses({ thought, text, calls = [], ends }, tell, input_tokens) {
    let output_index = 0;
    // The finished item is sent in both the first and the last event, with the deltas between
    // them. The index rises after the last one.
    const item = (done: JsonRecord, ...deltas: JsonRecord[]) => {
      tell({ type: "response.output_item.added", output_index, item: done });
      for (const delta of deltas) tell({ output_index, ...delta });
      tell({ type: "response.output_item.done", output_index: output_index++, item: done });
    };
    if (thought) {
      const delta = { type: "response.reasoning_summary_text.delta", delta: thought };
      item({ type: "reasoning", id: "rs", summary: [], encrypted_content: "sealed" }, delta);
    }
    const message = { type: "message", phase: "commentary", content: [{ type: "output_text", text }] };
    if (text) item(message, { type: "response.output_text.delta", delta: text });
    const incomplete_details = { reason: "content_filter" };
    if (ends === "refused") tell({ type: "response.incomplete", response: { incomplete_details } });
    if (ends) return;
    for (const { id, name, args } of calls) {
      const call = { type: "function_call", id, call_id: id, name, status: "completed" };
      // The arguments come complete within the item, without any deltas.
      item({ ...call, arguments: JSON.stringify(args) });
    }
    tell({ type: "response.completed", response: { usage: { input_tokens, output_tokens: 20 } } });
  },
};
