import { expect, test } from "vitest";
import { redactExecutionTraceContent } from "./redaction.ts";
import { identifier, sanitize } from "./trace-records.ts";

const begin = "-----BEGIN RSA PRIVATE KEY-----";
const end = "-----END RSA PRIVATE KEY-----";
// Built from parts, so that no scanner takes this file for a leak.
const key = (...parts: string[]) => parts.join("");

test.each([
  ["  Authorization: anything at all\nnext", "  Authorization: [REDACTED]\nnext"],
  ["my_cookieHeader = a; b", "my_cookieHeader = [REDACTED]"],
  [`a ${begin}\nMII\n${end} b`, "a [REDACTED PRIVATE KEY] b"],
  [`a ${begin}\nMII\nrest`, "a [REDACTED PRIVATE KEY]"],
  ["curl -H 'x: Bearer abc.def-1'", "curl -H 'x: [REDACTED]'"],
  ["the basic idea", "the [REDACTED]"],
  ["ela desenha: um gato", "ela desenha: um gato"],
  [key("use sk-", "ant-abcdefgh1 now"), "use [REDACTED TOKEN] now"],
  [key("ghp", "_12345678,", "AKIA", "ABCDEFGHIJKLMNOP"), "[REDACTED TOKEN],[REDACTED TOKEN]"],
  ["task-list disk-usage-of-things", "task-list disk-usage-of-things"],
  ["x-eyJhbGci.eyJzdWIi.c2ln-- y", "x-[REDACTED JWT]-- y"],
  ["eyJ-eyJhbGci eyJx.y", "eyJ-eyJhbGci eyJx.y"],
  ['DB_PASSWORD = "a b, c"; x', "DB_PASSWORD = [REDACTED]; x"],
  ["{'api-key': 'v', \"accessToken\":\"w\"}", "{'api-key': [REDACTED], \"accessToken\":[REDACTED]}"],
  ["DB_PASS=a secret_key_base: b pass: 3", "DB_PASS=[REDACTED] secret_key_base: [REDACTED] pass: 3"],
  ['{"content":"{\\"password\\": \\"a b\\"}"}', '{"content":"{\\"password\\": [REDACTED]}"}'],
  ['curl -H "Authorization: Token abc" x', 'curl -H "Authorization: [REDACTED] x'],
  ["mysql --password s3cret --token-file a", "mysql --password [REDACTED] --token-file a"],
  [
    key("DB_SENHA=s3cret SENHA_BANCO=s3cret token=ghp", "_12345678 x"),
    "DB_SENHA=[REDACTED] SENHA_BANCO=[REDACTED] token=[REDACTED] x",
  ],
  ["curl -u ana:s3cret x", "curl -u ana:[REDACTED] x"],
  [key("AI", "zaSy", "a".repeat(33)), "[REDACTED TOKEN]"],
  ["https://api_secret=abc&b=1", "https://api_secret=[REDACTED]&b=1"],
  ["myauthorization=a secrets: b", "myauthorization=a secrets: b"],
  [`${"x".repeat(129)}_password=secret=v`, `${"x".repeat(129)}_password=secret=[REDACTED]`],
  [
    "HTTP://me:p:w@host/x http://me@host http://host:80/a@b",
    "HTTP://[REDACTED]@host/x http://me@host http://host:80/a@b",
  ],
])("%j", (text, visible) => expect(redactExecutionTraceContent(text)).toBe(visible));

test("a text that is made to take long takes no time", () => {
  const begun = performance.now();
  redactExecutionTraceContent("myauthorization=".repeat(20_000));
  expect(performance.now() - begun).toBeLessThan(2000);
});

test("an id that looks like a credential is none", () => {
  expect(identifier("ses_1:a/b@c+d")).toBe("ses_1:a/b@c+d");
  for (const value of ["a b", "", "x".repeat(513), "secret:abc", key("AKIA", "ABCDEFGHIJKLMNOP"), 7]) {
    expect(identifier(value)).toBeUndefined();
  }
});

test("an event keeps known fields, and content as far as it is allowed", () => {
  const event = {
    kind: "tool",
    phase: "completed",
    name: "bash",
    toolCallId: "a b",
    durationMs: -1,
    usage: { inputTokens: 5, outputTokens: "6", other: 1 },
    retry: { attempt: 1.5, reason: "unknown" },
    content: { prompt: `é${"a".repeat(65_533)}`, body: "éé", other: "x" },
    extra: 1,
  };
  const all = { capturePrompts: true, captureBodies: true };
  expect(sanitize(event, { capturePrompts: false, captureBodies: false })).toEqual({
    kind: "tool",
    phase: "completed",
    name: "bash",
    usage: { inputTokens: 5 },
  });
  expect(sanitize(event, all)).toMatchObject({
    content: { prompt: event.content.prompt, body: "" },
    contentTruncated: true,
  });
  const huge = sanitize({ ...event, content: { prompt: "a".repeat(262_145), body: "b" } }, all);
  expect(huge).toMatchObject({ content: { body: "b" }, contentTruncated: true });
  expect(sanitize({ ...event, kind: "other" }, all)).toBeNull();
});
