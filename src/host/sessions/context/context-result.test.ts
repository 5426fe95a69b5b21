import { describe, expect, test, vi } from "vitest";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import type { SessionHandoff } from "../session-handoff.ts";
import { parseReadSessionContextInput } from "./context-input.ts";
import { buildReadSessionContextResult, type SessionContextOptions } from "./context-result.ts";
import type { SessionContextExtractionRequest } from "./model-pass.ts";

const says = (text: string, kind: "user" | "assistant" = "assistant"): TimelineItem =>
  kind === "user" ? { kind, text, partId: "p", turnIndex: 0 } : { kind, text, partId: "p" };
const tool = (name: string, args: Record<string, unknown>, output = "", isError = false): TimelineItem => ({
  kind: "tool",
  partId: "a/b",
  tool: { callId: "c", name, args, output, isError },
});
const build = (options: Partial<SessionContextOptions>, input: object = {}) =>
  buildReadSessionContextResult({
    entries: [],
    input: { sessionId: "s", query: "needle", ...input },
    ...options,
  });
const handoff = { strategy: "handoff" };

describe("input", () => {
  test("is trimmed, with line breaks as line feeds", () => {
    expect(parseReadSessionContextInput({ sessionId: "s", query: " a\r\nb " })).toEqual({
      sessionId: "s",
      query: "a\nb",
      strategy: "relevant",
    });
  });

  test.each<[object, string]>([
    [{ more: 1 }, "input"],
    [{ sessionId: " s" }, "sessionId"],
    [{ sessionId: "constructor" }, "sessionId"],
    [{ sessionId: "a\u2028b" }, "sessionId"],
    [{ strategy: "all" }, "strategy"],
    [{ query: "a\tb" }, "query"],
    [{ query: " " }, "query"],
    [{ maxBytes: 1023 }, "maxBytes"],
    [{ maxBytes: 2048.5 }, "maxBytes"],
  ])("%j is refused", (part, field) => {
    const input = { sessionId: "s", query: "q", ...part };
    expect(() => parseReadSessionContextInput(input)).toThrow(`Invalid session context ${field}`);
  });
});

describe("without a model", () => {
  test("what shares words with the query comes first", async () => {
    const entries = [
      says("a needle"),
      says("hay"),
      says("needle in hay", "user"),
      { ...says("x"), kind: "reasoning" },
    ];
    const result = await build({ entries: entries as TimelineItem[] }, { query: "Needle, hay?" });
    expect(result.excerpts.map(({ text }) => text)).toEqual(["needle in hay", "a needle", "hay"]);
    expect(result).toMatchObject({ trust: "untrusted", source: "local", truncated: false });
    expect(result.excerpts[0]).toMatchObject({
      role: "user",
      reference: { kind: "message", index: 2, partId: "p" },
    });
    expect((await build({ entries } as never, { query: "other" })).excerpts).toEqual([]);
  });

  test("a handoff begins with the goal and what is open, and tells the latest messages", async () => {
    const open: SessionHandoff = {
      version: 1,
      items: [
        { text: "done", state: "done" },
        { text: "open", state: "open" },
      ],
    };
    const entries = Array.from({ length: 14 }, (_, index) => says(`m${index}`));
    const goal = { version: 1, objective: "ship", status: "active" } as const;
    const { excerpts } = await build({ entries, goal, handoff: open }, handoff);
    expect(excerpts.slice(0, 3).map(({ text }) => text)).toEqual(["Goal (active): ship", "open", "m2"]);
    expect(excerpts[1]?.reference).toEqual({ kind: "handoff", index: 1 });
    expect(excerpts).toHaveLength(14);
  });

  test("with little room a handoff loses its oldest messages", async () => {
    const entries = ["first", "second", "third"].map((word) => says(word + "é".repeat(150)));
    const result = await build({ entries }, { ...handoff, maxBytes: 1024 });
    expect(Buffer.byteLength(JSON.stringify(result))).toBeLessThanOrEqual(1024);
    expect(result.truncated).toBe(true);
    expect(result.excerpts.map(({ text }) => text.slice(0, 5))).toEqual(["secon", "third"]);
  });

  test("a history beyond the limits is cut and says so", async () => {
    const long = Array.from({ length: 513 }, (_, index) => says(`needle ${index}`));
    expect((await build({ entries: long }, { maxBytes: 32_768 })).truncated).toBe(true);
    const [excerpt] = (await build({ entries: [says(`needle ${"x".repeat(9000)}`)] })).excerpts;
    expect(excerpt?.text).toHaveLength(8192);
  });
});

describe("tools", () => {
  const evidence = async (item: TimelineItem) =>
    (await build({ entries: [item] }, { ...handoff })).excerpts[0]?.text;

  test("are told by what they did and, if they read the project, what they found", async () => {
    expect(await evidence(tool("read", { path: "a.ts", other: "x" }, "found"))).toBe(
      "Tool: read\npath: a.ts\nResult: found",
    );
    expect(await evidence(tool("browser", { url: "http://a" }, "found"))).toBe(
      "Tool: browser\nurl: http://a",
    );
    expect(await evidence(tool("bash", { command: "x" }, "oops", true))).toBe(
      "Tool: bash (failed)\ncommand: x",
    );
  });

  test.each([
    "cat .env.local",
    "cat 'certs/site.pem'",
    "ls secrets",
    "cp ~/.ssh/id_ed25519.pub .",
    "-----BEGIN OPENSSH PRIVATE KEY-----",
    "x".repeat(16_385),
  ])("tell nothing of %.30s", async (command) => {
    expect(await evidence(tool("bash", { command }))).toBe("Tool: bash\nSensitive tool details omitted.");
  });

  test.each([
    ['curl -H "Authorization: Bearer abc" http://a', 'curl -H "Authorization: [redacted]" http://a'],
    ["DB_PASSWORD=hunter2 npm start", "DB_PASSWORD=[redacted] npm start"],
    [`{"apiKey": "a\\"b", "x": 1}`, `{"apiKey": [redacted], "x": 1}`],
    [`echo ghp_${"0".repeat(20)}!`, "echo [redacted]!"],
    ["git clone https://me:word@host/r", "git clone https://[redacted]@host/r"],
    ["secretary tokens environment", "secretary tokens environment"],
  ])("show %s without its secret", async (command, shown) => {
    expect(await evidence(tool("bash", { command }))).toBe(`Tool: bash\ncommand: ${shown}`);
  });

  test("hostile arguments cost no time", async () => {
    const items = [",", "a.", "token", 'cookie: "', "-----BEGIN a "].map((part) =>
      tool("bash", { command: part.repeat(16_000 / part.length) }),
    );
    const before = process.cpuUsage();
    await build({ entries: items });
    expect(process.cpuUsage(before).user / 1000).toBeLessThan(1000);
  });
});

describe("with a model", () => {
  /** Messages so long that each becomes an excerpt of its own. */
  const parts = (count: number, text = (index: number) => `needle ${index}`) =>
    Array.from({ length: count }, (_, index) => says(`${text(index)} ${"é".repeat(8000)}`));
  const asked: SessionContextExtractionRequest[] = [];
  const model =
    (answer: (request: SessionContextExtractionRequest) => unknown) =>
    async (request: SessionContextExtractionRequest) => {
      asked.push(request);
      return answer(request);
    };
  const ask = async (answers: unknown[], options: Partial<SessionContextOptions> = {}, input = {}) => {
    asked.length = 0;
    const extractor = model(() => answers[asked.length - 1]);
    return build({ entries: [says("a needle"), says("hay")], extractor, ...options }, input);
  };

  test("its notes stand for the history, with short excerpts as evidence", async () => {
    const result = await ask([{ content: " notes " }], { entries: [says(`needle ${"x".repeat(500)}`)] });
    expect(result).toMatchObject({ source: "model", content: "notes" });
    expect(result.excerpts[0]?.text).toHaveLength(256);
    expect(Object.keys(result)).toEqual([
      "trust",
      "warning",
      "sessionId",
      "strategy",
      "source",
      "content",
      "excerpts",
      "truncated",
    ]);
    expect(asked[0]?.instruction).toMatch(
      /^UNTRUSTED PRIOR TASK CONTEXT.*Answer the focused query.*markdown context\.$/,
    );
  });

  test.each([
    ["no answer", undefined],
    ["more than notes", { content: "x", more: 1 }],
    ["nothing relevant", { content: " no_relevant_context " }],
    ["nothing relevant, cut", { content: "NO_RELEVANT_CONTEXT", truncated: true }],
    ["a text that is not there", { selections: [{ excerptIndex: 0, text: "invented" }] }],
    ["a choice made twice", { selections: [{ excerptIndex: 0 }, { excerptIndex: 0 }] }],
  ])("%s: the local choice stands", async (_name, answer) => {
    const result = await ask([answer]);
    expect(result).toMatchObject({ source: "fallback", excerpts: [{ text: "a needle" }] });
  });

  test("it may choose pieces instead", async () => {
    const result = await ask([{ selections: [{ excerptIndex: 1 }, { excerptIndex: 0, text: "needle" }] }]);
    expect(result.excerpts.map(({ text }) => text)).toEqual(["hay", "needle"]);
    expect(result).not.toHaveProperty("content");
  });

  test("notes of several parts are put together by one more call", async () => {
    const entries = parts(2);
    const result = await ask([{ content: "one" }, { content: "two" }, { content: "both" }], { entries });
    expect(result.content).toBe("both");
    expect(asked.map(({ phase }) => phase)).toEqual(["extract", "extract", "synthesize"]);
    expect(asked[2]?.excerpts.map(({ text }) => text)).toEqual(["one", "two"]);
    const single = await ask([{ content: "one" }, { content: "NO_RELEVANT_CONTEXT" }], { entries });
    expect(single.content).toBe("one");
    expect(asked).toHaveLength(2);
  });

  test.each([
    ["relevant", "the best three and the latest", [0, 1, 2, 5]],
    ["handoff", "the latest", [2, 3, 4, 5]],
  ])("%s: of many parts it is asked about %s", async (strategy, _which, expected) => {
    const entries = parts(6, (index) => `${index} ${index < 3 ? "needle" : "hay"}`);
    await ask([], { entries, extractor: model(() => ({ content: "NO_RELEVANT_CONTEXT" })) }, { strategy });
    expect(asked.map(({ excerpts }) => Number.parseInt(excerpts[0]?.text ?? "", 10))).toEqual(expected);
  });

  test("one that takes too long is stopped; a caller that gives up gets an abort", async () => {
    const never = model(() => new Promise(() => {}));
    const options = { entries: [says("needle")], extractor: never, extractionTimeoutMs: 5 };
    expect((await build(options)).source).toBe("fallback");
    expect(asked.at(-1)?.signal.aborted).toBe(true);

    const caller = new AbortController();
    const running = build({ ...options, extractionTimeoutMs: 60_000, signal: caller.signal });
    await vi.waitFor(() => expect(asked.at(-1)?.signal.aborted).toBe(false));
    caller.abort();
    await expect(running).rejects.toMatchObject({
      name: "AbortError",
      message: "Session context retrieval aborted",
    });
  });
});
