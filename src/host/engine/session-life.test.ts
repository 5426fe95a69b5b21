import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { harnessExecutable } from "../../../stand-ins/harness/executable.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { AgentSink } from "../harness/agent-harness.ts";
import { stopShim } from "../harness/gateway-shim/shim-server.ts";
import { HarnessRouter } from "../harness/harness-router.ts";
import { readRegistry } from "../sessions/registry-store.ts";

// The whole road with a real harness process, a real repository and a gateway: nothing here is played.

let root: string;
let cwd: string;
let gateway: Gateway;
let events: { key: string; event: AgentEvent }[];
let agent: HarnessRouter;

beforeEach(async () => {
  setLanguage("en");
  root = mkdtempSync(join(tmpdir(), "session-"));
  cwd = join(root, "project");
  gateway = await startGateway();
  vi.stubEnv("VORQ_STORE_ROOT", join(root, "store"));
  vi.stubEnv("VORQ_HARNESS_BIN", await harnessExecutable());
  vi.stubEnv("STANDIN_SCRIPTS", root);
  mkdirSync(join(root, "store"), { mode: 0o700 });
  const settings = { apiKey: "practice-key", baseUrl: gateway.baseUrl };
  writeFileSync(join(root, "store/settings.json"), JSON.stringify(settings));
  mkdirSync(cwd);
  write("notes.txt", "a blue house\r\n\r\nno end of line");
  execFileSync("git", ["init", "--quiet"], { cwd });
  events = [];
  agent = openHost();
});

afterEach(async () => {
  agent.dispose();
  stopShim();
  const { complaints } = gateway;
  await gateway.close();
  vi.unstubAllEnvs();
  setLanguage("pt-BR");
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  expect(complaints).toEqual([]);
});

function openHost(): HarnessRouter {
  const note = (key: string, event: AgentEvent) => void events.push({ key, event });
  const sink: AgentSink = { event: note, sessionEvent: note, adopted: () => {}, sessionsChanged: () => {} };
  return new HarnessRouter(sink, () => undefined);
}

const write = (name: string, text: string) => writeFileSync(join(cwd, name), text);
const read = (name: string) => readFileSync(join(cwd, name), "utf8");

let turns = 0;
const turn = (prompt: string, turnIndex: number) => {
  turns += 1;
  return { draftId: `draft-${turns}`, turnId: `turn-${turns}`, cwd, prompt, turnIndex };
};

/** The next event of this type, now or later. */
async function next<Type extends AgentEvent["type"]>(
  type: Type,
): Promise<Extract<AgentEvent, { type: Type }>> {
  const isWanted = ({ event }: { event: AgentEvent }) => event.type === type;
  await vi.waitFor(() => expect(events.some(isWanted)).toBe(true), { timeout: 15_000, interval: 5 });
  const found = events.findIndex(isWanted);
  const [{ event } = { event: { type: "done" } }] = events.splice(0, found + 1).slice(-1);
  return event as never;
}

/** Waits for the turn's end and answers what the timeline shows then. */
async function conversation(id: string): Promise<string[]> {
  await next("done");
  const { entries } = await agent.timeline(id);
  return entries.map((entry) => {
    if (entry.kind === "tool") return `${entry.tool.name}: ${entry.tool.isError ? "refused" : "done"}`;
    return entry.kind === "user" ? `${entry.turnIndex}: ${entry.text}` : entry.kind;
  });
}

test("the life of a session", async () => {
  // Start, stream, tool.
  const before = read("notes.txt");
  const { sessionId: id } = await agent.start(turn("replace blue with green in notes.txt", 0));
  expect(agent.list()).toMatchObject([
    { id, status: "running", title: "replace blue with green in notes.txt" },
  ]);
  expect(await next("tool-end")).toMatchObject({ name: "read", isError: false });
  expect(await next("assistant-delta")).toMatchObject({ text: expect.any(String) });
  const first = ["0: replace blue with green in notes.txt", "read: done", "edit: done", "assistant"];
  expect(await conversation(id)).toEqual(first);
  expect(read("notes.txt")).toBe(before.replace("blue", "green"));

  // Follow up, and a permission that the person gives.
  const command = "run `cat notes.txt > copy.txt`";
  await agent.start({ ...turn(command, 1), sessionId: id });
  const asked = await next("permission-asked");
  expect(asked.request.description).toBe("cat notes.txt > copy.txt");
  await expect(agent.start({ ...turn("too soon", 2), sessionId: id })).rejects.toThrow("already processing");
  await agent.replyPermission(id, asked.request.id, "once");
  const second = [...first, `1: ${command}`, "bash: done", "assistant"];
  expect(await conversation(id)).toEqual(second);
  expect(read("copy.txt")).toBe(read("notes.txt"));

  // Steer: the script waits for the message, which becomes one more of the conversation.
  writeFileSync(
    join(root, "wait.json"),
    JSON.stringify([{ say: "I wait" }, { wait: "steer" }, { say: "Thanks" }]),
  );
  await agent.start({ ...turn("[[play:wait]]", 2), sessionId: id });
  await next("assistant-delta");
  await agent.steer(id, "here it is", "build", "auto", 3);
  expect((await conversation(id)).filter((line) => /^\d/.test(line))).toEqual([
    first[0],
    `1: ${command}`,
    "2: [[play:wait]]",
    "3: here it is",
  ]);

  // Cancel: the turn ends at once, and the next one goes on from what is there.
  writeFileSync(join(root, "long.json"), JSON.stringify([{ say: "It takes long" }, { wait: 60_000 }]));
  await agent.start({ ...turn("[[play:long]]", 4), sessionId: id });
  await next("assistant-delta");
  await agent.cancel(id);
  expect(events.map(({ event }) => event).slice(-2)).toEqual([
    { type: "status", status: "cancelled" },
    { type: "done" },
  ]);
  events = [];

  // The host is killed and starts again: the session opens as it was.
  agent.dispose();
  agent = openHost();
  await agent.start({ ...turn("create late.txt with one more", 5), sessionId: id });
  const all = await conversation(id);
  expect(all.slice(0, second.length)).toEqual(second);
  expect(all.slice(-5, -3)).toEqual(["4: [[play:long]]", "assistant"]);
  expect(read("late.txt")).toBe("one more");

  // Branch: a second conversation up to an earlier message; the first one stays.
  const fork = await agent.branch(id, 1, true);
  expect((await agent.timeline(fork.sessionId)).entries).toHaveLength(first.length);
  expect((await agent.timeline(id)).entries).toHaveLength(all.length);
  await agent.close(fork.sessionId);

  // Rewind with the files: both are those of the moment before the second message.
  write("mine.txt", "written by the person");
  expect(await agent.planTurnRestore(id, 1)).toEqual({
    available: true,
    restored: [],
    deleted: expect.arrayContaining(["copy.txt", "late.txt"]),
  });
  const rewound = await agent.rewindTurn(id, 1, true);
  expect(rewound).toMatchObject({ forked: true, mode: "build", restore: { failed: [] } });
  const moved = rewound.sessionId ?? "";
  expect([existsSync(join(cwd, "copy.txt")), existsSync(join(cwd, "late.txt"))]).toEqual([false, false]);
  expect([read("notes.txt"), read("mine.txt")]).toEqual([
    before.replace("blue", "green"),
    "written by the person",
  ]);
  expect(agent.list().map((session) => session.id)).toEqual([moved]);
  expect((await agent.timeline(moved)).entries).toHaveLength(first.length);

  // And once more, to the very beginning.
  await agent.restoreTurn(moved, 0);
  expect(read("notes.txt")).toBe(before);

  // Close: nothing is left of it.
  const file = String(readRegistry().get(moved)?.raw?.ompSessionFile);
  expect(existsSync(file)).toBe(true);
  await agent.close(moved);
  expect([existsSync(file), agent.list()]).toEqual([false, []]);
  expect(
    execFileSync("git", ["for-each-ref", `refs/vorq/checkpoint/${moved}`], { cwd, encoding: "utf8" }),
  ).toBe("");
}, 60_000);
