import { afterEach, beforeEach, expect, test } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { askGateway, readRecord } from "../../host/gateway/ask-gateway.ts";
import { apiKeyCredential } from "../../host/gateway/credential.ts";
import type { GatewayEndpoint } from "../../host/gateway/gateway-endpoint.ts";
import { chatCompletions } from "../../host/models/dialects/chat-completions.ts";
import type { AnswerPart } from "../../host/models/dialects/dialect.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { streamAnswer } from "./ask-model.ts";
import { generateCommitMessage } from "./commit-message.ts";
import { readRecords } from "./event-stream.ts";
import { refusesImageInput } from "./image-refusal.ts";

let gateway: Gateway;
let endpoint: GatewayEndpoint;
beforeEach(async () => {
  setLanguage("en");
  gateway = await startGateway({ pace: 15 });
  endpoint = { baseUrl: gateway.baseUrl, credential: apiKeyCredential("practice") };
});
afterEach(async () => {
  expect(gateway.complaints).toEqual([]);
  await gateway.close();
});

/**
 * The endpoint isn't at OpenRouter's host, so streamAnswer asks in the responses dialect and its
 * requests arrive at this path.
 */
const route = "/responses";
const delta = (text: string) => ({ type: "response.output_text.delta", delta: text });
const completed = (usage: object) => ({ type: "response.completed", response: { usage } });

/**
 * Asks with one fixed message and collects the pieces. The default signal is never aborted.
 */
async function streamed(signal = new AbortController().signal, onText = (_: string) => {}) {
  const pieces: string[] = [];
  const conversation = {
    model: "practice",
    instructions: "Be brief.",
    messages: [{ role: "user" as const, content: "Hello", images: ["data:image/png;base64,AA=="] }],
  };
  const add = (text: string) => {
    pieces.push(text);
    onText(text);
  };
  // A rejection becomes { error } in place of the usage, so a test can look at the pieces that
  // came before a failure as well as at the failure.
  const usage = await streamAnswer(endpoint, conversation, add, signal).catch((error) => ({ error }));
  return { pieces, usage };
}

test("an answer comes in pieces, with what it used", async () => {
  const { pieces, usage } = await streamed();
  expect(pieces.length).toBeGreaterThan(3);
  expect(pieces.join("")).toMatch(/^Practice model: .*“Hello”/);
  expect(usage).toEqual({ inputTokens: expect.any(Number), outputTokens: expect.any(Number) });
});

// In order: a comment, an unknown field, data without a blank after the colon, JSON split between
// two chunks and JSON split between two data lines. Then come a half record, which the blank line
// discards, and a 7, which is valid JSON but no record.
test("events are read however the gateway writes them", async () => {
  const events = [
    ": a comment\r\n",
    'event: odd\r\ndata:{"type":"response.output_text.delta","delta":"on',
    'e "}\r\n\r\ndata: {"type":"response.output_text.delta",\ndata: "delta":"two"}\n\n',
    'data: {"type":"lost half",\n\ndata: 7\n\n',
    completed({ input_tokens: 12.7, output_tokens: -1 }),
    delta(" too late"),
  ];
  gateway.play({ route, events });
  const { pieces, usage } = await streamed();
  expect(pieces.join("")).toBe("one two");
  expect(usage).toEqual({ inputTokens: 12 });
});

test("nothing comes after the caller has stopped", async () => {
  // The wait keeps the two pieces apart. If they arrived together, they would reach onText as one
  // text before the caller could stop.
  gateway.play({ route, events: [delta("one"), delta("two")], waitPiece: 300, endless: true });
  const caller = new AbortController();
  // The caller aborts from within onText, while the first piece is being handed over.
  const { pieces, usage } = await streamed(caller.signal, () => caller.abort());
  expect(pieces).toEqual(["one"]);
  expect(usage).toMatchObject({ error: { name: "AbortError" } });
});

test("a model's own words stay inside, but that it takes no images is told", async () => {
  const failed = (message: string) => ({ type: "response.failed", response: { error: { message } } });
  gateway.play({ route, events: [delta("some"), failed("CUDA out of memory at 0x7f")] });
  gateway.play({ route, events: [failed("This model has no Vision")] });
  gateway.play({ route, status: 400, body: "input_image refused; Bearer abc.def; Cookie: a=b; c=d" });
  // The awaits run one after another, so each call meets the answer that was queued for it.
  const [crash, blind, refused] = [await streamed(), await streamed(), await streamed()].map(
    ({ usage }) => (usage as { error: Error }).error,
  );
  expect(crash?.message).toMatch(/^The model couldn't generate a response/);
  expect(blind?.message).toMatch(/^The message with images wasn't accepted/);
  // The second error is recognised by the application's own message about images, since the
  // model's words are no longer in it. The third still carries the gateway's “input_image”.
  expect([crash, blind, refused].map(refusesImageInput)).toEqual([false, true, true]);
  expect(refused?.message).toBe(
    "Request failed (400): input_image refused; Bearer [redacted]; Cookie: [redacted]",
  );
});

// A 404 has two meanings: if its reason names the model that was asked for, the model is gone;
// otherwise the address is wrong. The last case takes its reason from the title of an HTML page.
test.each([
  [
    404,
    { error: { message: "The model `practice` does not exist." } },
    /^The server no longer offers the model/,
  ],
  [404, { message: "no such route" }, /^The gateway wasn't found/],
  [
    402,
    { error: { message: "Out of budget.", code: "budget" } },
    /^Request failed \(402\): Out of budget\.$/,
  ],
  [413, "<html><head><title>Too Large</title></head><hr></html>", /^Request failed \(413\): Too Large$/],
])("a refusal with %i and %j is told in the words of its reason", async (status, body, message) => {
  gateway.play({ route, status, body });
  expect((await streamed()).usage).toMatchObject({ error: { message: expect.stringMatching(message) } });
});

test("an answer without end fails", async () => {
  // Four pieces make 4,000,000 characters, still under the limit of 4,194,304; the fifth exceeds
  // it. The stream stays open, so only the limit can end the reading.
  gateway.play({ route, events: Array(5).fill(delta("x".repeat(1_000_000))), endless: true });
  expect((await streamed()).usage).toMatchObject({ error: { detail: { kind: "model-failure" } } });
});

test("a commit message is written from the patch, without a fence around it", async () => {
  // 20,000 lines of 6 characters are 120,000, twice what is sent. The notice must therefore appear
  // although truncated is false.
  const patch = `diff --git a/one.txt b/one.txt\n${"+line\n".repeat(20_000)}`;
  const message = await generateCommitMessage({ patch, truncated: false }, "practice", endpoint);
  expect(message).toBe("chore: update one.txt");
  const { input } = JSON.parse(gateway.requests.at(-1)?.body.toString() ?? "");
  expect(input).toMatch(/^The selected patch is truncated\. .*\n<selected-patch>\ndiff/);
  // 60,000 characters of patch, and some room for the notice and the tags.
  expect(input.length).toBeLessThan(60_200);

  // The text comes as a list whose parts split the message, and with a newline after the fence.
  // The next answer holds no text at all and must be rejected.
  gateway.play({ route, body: { output_text: ["```text\nfix: ", "one\n\nBody\n```\n"] } });
  gateway.play({ route, body: { output: [] } });
  const again = () => generateCommitMessage({ patch: "+x", truncated: false }, "practice", endpoint);
  expect(await again()).toBe("fix: one\n\nBody");
  await expect(again()).rejects.toThrow("did not return a valid message");
});

test("the other dialect asks and is answered too", async () => {
  const { path, ...dialect } = chatCompletions;
  // Asks the gateway directly, because streamAnswer would choose the responses dialect for this
  // address.
  const ask = (body: object) =>
    askGateway(endpoint, gateway.baseUrl + path, { method: "POST", body: JSON.stringify(body) });
  const messages = [{ role: "user" as const, content: "Olá", images: ["data:image/png;base64,AA=="] }];
  const { body } = await ask(dialect.conversation({ model: "practice", instructions: "", messages }));
  const parts: AnswerPart[] = [];
  for await (const events of readRecords(body)) parts.push(...events.map(dialect.readEvent));
  expect(parts.map(({ text = "" }) => text).join("")).toMatch(/“Olá” Imagens recebidas: 1\./);
  expect(parts.at(-1)?.usage).toEqual({ inputTokens: expect.any(Number), outputTokens: expect.any(Number) });
  // An error key counts as a failure even when its value is null.
  expect(dialect.readEvent({ error: null, choices: [] })).toEqual({ failure: null, isLast: true });

  const answer = await ask(dialect.question({ model: "practice", instructions: "", text: "Olá" }));
  expect(dialect.answerTexts(await readRecord(answer)).join("")).toContain("“Olá”");
});
