import { request as requestHttp } from "node:http";
import { setDefaultAutoSelectFamilyAttemptTimeout } from "node:net";
import { Readable } from "node:stream";
import { t } from "../../../src/shared/language/ui-language.ts";
import { asArray, asRecord, type JsonRecord, parseJson } from "../../../src/shared/text/json-values.ts";
import { refusalReason } from "../../../src/shared/text/refusal-reason.ts";
import { OUT_OF_ROOM } from "./refusals.ts";

// A quarter of a second otherwise, too short for slow networks: see `src/host/http/http-exchange.ts`.
setDefaultAutoSelectFamilyAttemptTimeout(2000);

const MAX_ERROR_CHARACTERS = 2000;
/** Many times what the longest answers take. Whatever goes on beyond it would fill the memory. */
const MAX_ANSWER_BYTES = 256 * 1024 * 1024;
/** Shorter header values aren't keys, but a version or a placeholder for a local server. */
const MIN_SECRET_CHARACTERS = 12;

/** The model could not answer; the message is for the person. */
export class ModelFailure extends Error {
  /**
   * Present when the same request may succeed later; `after` is the wait in milliseconds that the server asked for.
   */
  readonly passes: { after: number | undefined } | undefined;
  /**
   * What is refused: the conversation, so that another form of it may help, the request for any other reason, or the
   * answer, by the model itself.
   */
  readonly refused: "conversation" | "request" | "answer" | undefined;
  constructor(message: string, passes?: { after?: number | undefined }, refused?: ModelFailure["refused"]) {
    super(message);
    this.passes = passes && { after: passes.after };
    this.refused = refused;
  }
}

/** A server that hangs may keep its connection open for ever. The longest thoughts and conversations take less. */
const MAX_SILENCE_MS = 60 * 60_000;

/**
 * Posts `body` and yields the JSON of each event as it arrives. Only silence has a time limit, since models may think
 * for long.
 */
export async function* postForEvents(
  url: string,
  headers: Record<string, string>,
  body: JsonRecord,
  signal: AbortSignal,
): AsyncGenerator<JsonRecord> {
  const target = new URL(url);
  const request = target.protocol === "https:" ? (await import("node:https")).request : requestHttp;
  const bytes = jsonBytes(body);
  const response = await new Promise<import("node:http").IncomingMessage>(function post(resolve, reject) {
    const exchange = request(target, {
      method: "POST",
      headers: {
        ...headers,
        "content-type": "application/json",
        accept: "text/event-stream",
        "content-length": bytes.length,
      },
      signal,
    });
    const limitSilence = () => {
      exchange.setTimeout(MAX_SILENCE_MS, () => {
        exchange.destroy(Object.assign(new Error("silence"), { code: "ETIMEDOUT" }));
      });
    };
    // A new connection still has a limit of five seconds, and finding the server's address may take longer.
    exchange.on("socket", (socket) => {
      if (socket.connecting) socket.once("connect", limitSilence);
      else limitSilence();
    });
    let isAnswered = false;
    exchange.on("response", (answer) => {
      isAnswered = true;
      resolve(answer);
    });
    exchange.on("error", (error: NodeJS.ErrnoException) => {
      // The server had closed the reused connection, so it never received this request: send it again.
      const isStale = exchange.reusedSocket && error.code === "ECONNRESET" && !isAnswered;
      if (isStale && !signal.aborted) return post(resolve, reject);
      reject(signal.aborted ? error : unreachable(target.host, error));
    });
    Readable.from(piecesOf(bytes)).pipe(exchange);
  });
  const type = String(response.headers["content-type"]);
  // Some servers report an error with status 200.
  if (response.statusCode !== 200 || type.includes("json")) throw await refusal(response, headers, target);
  if (!type.includes("text/event-stream")) {
    response.destroy();
    throw new ModelFailure(
      t("A resposta do modelo não é um fluxo de eventos.", "The model's answer is no event stream."),
    );
  }
  let isComplete = false;
  try {
    for await (const event of readEvents(response.iterator({ destroyOnReturn: false }))) {
      isComplete = LAST_EVENTS.has(String(event.type));
      yield event;
    }
    isComplete = true;
  } catch (error) {
    if (signal.aborted || error instanceof ModelFailure) throw error;
    throw new ModelFailure(
      t(
        "A conexão caiu no meio da resposta do modelo.",
        "The connection broke in the middle of the model's answer.",
      ),
      {},
    );
  } finally {
    // A response read to its end leaves the connection open for the next request. Otherwise the caller has given up,
    // so close it.
    if (isComplete) response.resume();
    else response.destroy();
  }
}

/** Reused for all requests, since allocating several megabytes takes longer than filling them. */
let room = Buffer.alloc(64 * 1024);

function jsonBytes(body: JsonRecord): Buffer {
  let length = 0;
  for (const text of jsonTexts(body)) {
    const needed = length + 3 * text.length;
    if (needed > room.length) room = Buffer.concat([room], 2 * needed);
    length += room.write(text, length);
  }
  return room.subarray(0, length);
}

/** Encodes long lists item by item, since many small texts are faster than a very large one. */
function* jsonTexts(body: JsonRecord): Generator<string> {
  yield '{"stream":true';
  for (const [name, value] of Object.entries(body)) {
    const items = asArray(value);
    yield `,${JSON.stringify(name)}:${items ? "[" : jsonOf(value)}`;
    for (const [index, item] of (items ?? []).entries()) yield (index > 0 ? "," : "") + jsonOf(item);
    if (items) yield "]";
  }
  yield "}";
}

/** Small pieces are sent directly, while a large one would be copied first. */
function* piecesOf(bytes: Buffer): Generator<Buffer> {
  for (let start = 0; start < bytes.length; start += PIECE) yield bytes.subarray(start, start + PIECE);
}

const PIECE = 64 * 1024;

/** Replaces halves of characters, which remain where a text was cut and which many servers refuse. */
function jsonOf(value: unknown): string {
  const json = JSON.stringify(value);
  if (!json.includes("\\ud")) return json;
  return JSON.stringify(value, (_, one) => (typeof one === "string" ? Buffer.from(one).toString() : one));
}

/** The mark after the last event in one of the protocols. */
export const DONE: JsonRecord = { type: "[DONE]" };

/** Nothing is read after these events. */
const LAST_EVENTS = new Set(["message_stop", "response.completed", "response.incomplete"]);

const LINE_FEED = 10;

async function* readEvents(chunks: AsyncIterable<Buffer>): AsyncGenerator<JsonRecord> {
  const decoder = new TextDecoder();
  let pending = "";
  let data: string[] = [];
  let received = 0;
  let heardAt = performance.now();
  for await (const chunk of withLastLineEnds(chunks)) {
    received += chunk.length;
    if (received > MAX_ANSWER_BYTES) {
      throw new ModelFailure(t("A resposta do modelo não termina.", "The model's answer doesn't end."));
    }
    pending += decoder.decode(chunk, { stream: true });
    // Looking through a long line again with each of its pieces would take minutes.
    if (!chunk.includes(LINE_FEED)) continue;
    const lines = pending.split("\n");
    pending = lines.pop() ?? "";
    for (const raw of lines) {
      const line = raw.endsWith("\r") ? raw.slice(0, -1) : raw;
      if (line.startsWith("data:")) {
        data.push(line.slice(line[5] === " " ? 6 : 5));
      } else if (line === "" && data.length > 0) {
        const text = data.join("\n").trim();
        data = [];
        // Some servers keep the connection alive with empty events.
        if (text === "") continue;
        heardAt = performance.now();
        if (text === "[DONE]") {
          yield DONE;
          return;
        }
        yield readEvent(text);
      }
    }
    // A router may keep the connection alive although the model's server hangs.
    if (performance.now() - heardAt > MAX_SILENCE_MS) throw new Error("silence");
  }
}

/** Some servers leave out the empty line after the last event. */
async function* withLastLineEnds(chunks: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  yield* chunks;
  yield Buffer.from("\n\n");
}

function readEvent(text: string): JsonRecord {
  try {
    const event = asRecord(JSON.parse(text));
    if (event) return event;
  } catch {
    // Reported below, like any other event that isn't an object.
  }
  const shown = text.slice(0, 200);
  throw new ModelFailure(
    t(
      `Um evento da resposta do modelo não é um objeto JSON: ${shown}`,
      `An event of the model's answer is no JSON object: ${shown}`,
    ),
  );
}

export function endedEarly(): ModelFailure {
  return new ModelFailure(
    t("A resposta do modelo terminou antes do fim.", "The model's answer ended before it was complete."),
    {},
  );
}

export function refusedAnswer(): ModelFailure {
  const reason = t("O modelo se recusou a responder a isto.", "The model refused to answer this.");
  return new ModelFailure(reason, undefined, "answer");
}

/**
 * An error that a server reports in the middle of its answer. The server had accepted the request, so it may succeed
 * later, unless the error says that its content is at fault.
 */
export function failureIn(event: JsonRecord): ModelFailure {
  const told = asRecord(event.response) ?? event;
  const { code, type, message } = asRecord(told.error) ?? told;
  const json = JSON.stringify(told);
  if (MISWRITTEN_CALL.test(json)) return new ModelFailure(errorText(json), {}, "request");
  // Some servers give the status that the answer would have had.
  const status = Number(code) || undefined;
  const isRefusal = status
    ? REFUSALS.has(status) || isUnfit(status, json)
    : [OUT_OF_ROOM, CONTENT_FAULT].some((fault) => fault.test(`${code} ${type} ${message}`));
  const passes = !isRefusal && (!status || isPassing(status)) && !NO_CREDIT.test(`${code}`);
  const refused = isRefusal ? "conversation" : undefined;
  return new ModelFailure(errorText(json), passes ? {} : undefined, refused);
}

const isPassing = (status: number) => status === 408 || status === 429 || status >= 500;

/** Some servers take a conversation that is too long, or that the model's template can't hold, for their own fault. */
const isUnfit = (status: number, reason: string) =>
  status >= 500 && (OUT_OF_ROOM.test(reason) || TEMPLATE_FAULT.test(reason));

const TEMPLATE_FAULT = /\bjinja\b|raise_exception|roles must alternate|at row \d+, column \d+/i;

const CONTENT_FAULT = /invalid.(?:request|prompt)|_image|image_|(?:is |_)too.(?:long|large)/i;

const NETWORK_FAULTS = /^(?:ECONN|EHOST|ENET|ETIMEDOUT|EPIPE|EAI_AGAIN|ENOTFOUND)/;

function unreachable(host: string, { code = "", message }: NodeJS.ErrnoException): ModelFailure {
  const passes = NETWORK_FAULTS.test(code);
  // Their messages only repeat the host.
  const reason = passes ? code : message || code;
  return new ModelFailure(
    t(`Não foi possível conectar a ${host}: ${reason}`, `${host} can't be reached: ${reason}`),
    passes ? {} : undefined,
  );
}

/** The request is invalid, too large, or can't be processed. */
const REFUSALS = new Set([400, 413, 422]);

/** The model wrote a call that its own server doesn't accept. It usually does better when it is asked again. */
const MISWRITTEN_CALL = /tool_use_failed|failed_generation|tool call validation failed/i;

/** The person's account is the reason, so no other form of the conversation helps. */
const UNPAID = /credit balance|insufficient.(?:credits?|balance|quota|funds)|billing details/i;
/** An account without credit: unlike with other limits, waiting doesn't help. */
const NO_CREDIT = /insufficient.quota/i;

async function refusal(
  response: import("node:http").IncomingMessage,
  sent: Record<string, string>,
  { origin, pathname }: URL,
): Promise<ModelFailure> {
  const { statusCode: status = 0, headers } = response;
  let body = "";
  for await (const chunk of response) {
    body += chunk.toString("utf8");
    if (body.length > MAX_ERROR_CHARACTERS) break;
  }
  // A model's server answers in JSON. Anything else is often a wrong address, so that is named. The one through which
  // the workbench lets agents reach its gateway begins with a key, and nobody has entered it.
  const isNamed = parseJson(body) === undefined && !/^\/[0-9a-f-]{36}\//.test(pathname);
  const asked = isNamed ? ` (${origin}${pathname})` : "";
  const reason = withoutSecrets(errorText(body) + asked, sent);
  // Some servers also answer 429 to a request that is too long for the person's account at any time.
  const isRefused =
    isUnfit(status, reason) || (status === 429 && /request too large|tokens must be reduced/i.test(reason));
  const isBusy = isPassing(status) && !isRefused && !NO_CREDIT.test(body);
  const isMiswritten = REFUSALS.has(status) && MISWRITTEN_CALL.test(body);
  // Some routers have each request examined first.
  const isFlagged = status === 403 && /flagged/i.test(reason);
  const isOdd = isRefused || isFlagged || (REFUSALS.has(status) && !isMiswritten && !UNPAID.test(body));
  return new ModelFailure(
    t(
      `O servidor do modelo respondeu ${status}: ${reason}`,
      `The model's server answered ${status}: ${reason}`,
    ),
    isMiswritten ? { after: 0 } : isBusy ? { after: waitAskedFor(headers) } : undefined,
    isOdd ? "conversation" : isBusy ? undefined : "request",
  );
}

/**
 * The wait that a server asks for, in milliseconds. The usual header contains seconds or a date; some servers add one
 * with milliseconds.
 */
function waitAskedFor(headers: NodeJS.Dict<string | string[]>): number | undefined {
  const [milliseconds, given] = [headers["retry-after-ms"], headers["retry-after"]].map(String);
  const waits = [Number(milliseconds), Number(given) * 1000, Date.parse(given ?? "") - Date.now()];
  return waits.find((wait) => wait >= 0);
}

/**
 * Removes keys from an error message, since some servers repeat them and the message is shown in the conversation.
 */
function withoutSecrets(text: string, headers: Record<string, string>): string {
  const values = Object.values(headers).map((value) => value.replace(/^Bearer /, ""));
  const secrets = values.filter(({ length }) => length >= MIN_SECRET_CHARACTERS);
  return secrets.reduce((kept, secret) => kept.replaceAll(secret, "…"), text);
}

/** The reason in an error's body. */
export const errorText = (body: string): string =>
  refusalReason(body).slice(0, MAX_ERROR_CHARACTERS) || t("(sem motivo)", "(no reason given)");
