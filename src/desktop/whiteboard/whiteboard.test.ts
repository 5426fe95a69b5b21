/*
 * Tests the board through the same requests, tools and keeper that the application uses, on a real
 * temporary folder with a sessions file. Before each test a fresh store and subsystem are made,
 * and `told` and `isSignedIn` are reset; the helpers `ask` and `draw` stand for the person and the
 * agent. Two tests go beneath this: one calls the store directly, the other damages files on disk.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import type { BridgeServices } from "../../host/bridge/bridge-services.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import type { ToolContext } from "../../host/tools/session-tools.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { ShellEvent } from "../../shared/protocol/shell-protocol.ts";
import type { WhiteboardDocument } from "../../shared/whiteboard/whiteboard-document.ts";
import { whiteboard } from "./whiteboard.ts";
import { createWhiteboardStore } from "./whiteboard-store.ts";

let root: string;
let shop: string;
let told: ShellEvent[];
/**
 * Read anew at each access check, so a test can withdraw the right halfway.
 */
let isSignedIn: boolean;
let board: ReturnType<typeof whiteboard>;
beforeEach(() => {
  setLanguage("en");
  root = temporaryStore();
  shop = join(root, "shop");
  mkdirSync(shop);
  const entry = { cwd: shop, title: "Shop" };
  const subagent = { runId: "r", parentSessionId: "s", parentTurnId: "t" };
  const sessions = {
    ...{ s: entry, later: entry, cloud: { ...entry, harness: "vorq-cloud" }, child: { ...entry, subagent } },
    gone: { ...entry, cwd: join(root, "gone") },
  };
  writeFileSync(join(root, "sessions.json"), JSON.stringify(sessions));
  told = [];
  isSignedIn = true;
  const agent = { isMemorySessionAccessible: () => isSignedIn };
  board = whiteboard({
    host: { agent } as unknown as BridgeServices,
    tell: (event) => void told.push(event),
  });
});

/**
 * Calls the handler directly, so a refusal is thrown at once, while `draw` gives a promise that
 * rejects. Sessions other than "s" are named in `params`.
 */
const ask = (method: "read" | "save" | "readCode", params: object) => {
  const answer = board.requests?.[`app/whiteboard/${method}`]?.({ sessionId: "s", ...params }, {}, {});
  return answer as { board: WhiteboardDocument; text: string };
};
const note = (id: string, text = id) => ({ id, type: "markdown", text }) as const;
const draw = (
  expectedRevision: number,
  blocks: ReturnType<typeof note>[],
  owner = { sessionId: "s", cwd: shop },
) =>
  board.tools?.execute(
    "whiteboard_apply",
    { expectedRevision, operations: blocks.map((block) => ({ type: "upsert", block })) },
    { ...owner, mode: "build" } as ToolContext,
    new AbortController().signal,
  );

test("person and agent draw in turn, and neither overwrites what they have not seen", async () => {
  expect(ask("read", {}).board).toMatchObject({ revision: 0, title: "", blocks: [], updatedAt: 0 });
  // Takes the board from revision 0 to 1, so the person's save from 0 must fail and the one from 1
  // succeed.
  await draw(0, [note("a")]);
  const save = (expectedRevision: number) =>
    ask("save", { expectedRevision, title: "Plan", blocks: [note("b"), note("a")] });
  expect(() => save(0)).toThrow("The whiteboard changed. Reload it");
  expect(save(1).board.revision).toBe(2);
  await expect(draw(1, [note("c")])).rejects.toThrow("The whiteboard changed");
  // An upsert of a known id replaces the block where it stands, and a new id goes to the end: b, a
  // becomes b (new), a, c.
  await draw(2, [note("b", "new"), note("c")]);
  expect(ask("read", {}).board).toMatchObject({
    revision: 3,
    blocks: [note("b", "new"), note("a"), note("c")],
  });
  // Three changes succeeded and two were refused, and only the successful ones are told.
  expect(told).toEqual(
    [1, 2, 3].map((revision) => ({ kind: "whiteboard-changed", sessionId: "s", revision })),
  );
  // These fail as malformed before they are compared with the board; otherwise the message would
  // speak of a change.
  for (const revision of [-1, 1.5, Number.MAX_SAFE_INTEGER]) {
    expect(() => save(revision)).toThrow("Invalid whiteboard content");
  }
});

test("a board belongs to a local session of this account and folder", async () => {
  // One has a harness, one is a subagent's, one has a folder that doesn't exist, and one isn't in
  // the sessions file.
  for (const sessionId of ["cloud", "child", "gone", "unknown"]) {
    expect(() => ask("read", { sessionId }), sessionId).toThrow("unavailable for this conversation");
  }
  // A link to the session's folder counts as that folder, but its parent doesn't.
  symlinkSync(shop, join(root, "link"));
  await draw(0, [note("a")], { sessionId: "s", cwd: join(root, "link") });
  await expect(draw(1, [note("b")], { sessionId: "s", cwd: root })).rejects.toThrow("unavailable");
  isSignedIn = false;
  await expect(draw(1, [note("b")])).rejects.toThrow("unavailable");
  // An id that isn't text fails before the access check, hence the other message.
  expect(() => ask("read", { sessionId: 5 })).toThrow("Invalid whiteboard request");
});

// The refusal comes after the edit, just before the write, so the board must still be at revision
// 0.
test("a session that loses its right while it writes changes nothing", () => {
  const store = createWhiteboardStore();
  const refuse = () => {
    throw new Error("moved");
  };
  expect(() => store.saveWhiteboard("s", 0, { title: "", blocks: [] }, refuse)).toThrow("moved");
  expect(store.readWhiteboard("s").revision).toBe(0);
});

test("a board follows its conversation and goes with it", async () => {
  await draw(0, [note("a")]);
  board.keeper?.copy?.("s", "later", 1);
  expect(ask("read", { sessionId: "later" }).board).toMatchObject({ revision: 1, blocks: [note("a")] });
  // Clears the copy first, since a move keeps a board that is already at its target.
  board.keeper?.forget("later");
  board.keeper?.move?.("s", "later");
  expect(ask("read", {}).board.revision).toBe(0);
  expect(ask("read", { sessionId: "later" }).board.revision).toBe(1);
});

test("a board that somebody damaged is left alone until its session goes", async () => {
  await draw(0, [note("a")]);
  const file = join(root, "whiteboards", readdirSync(join(root, "whiteboards"))[0] ?? "");
  const stored = JSON.parse(readFileSync(file, "utf8"));
  // The first damage breaks the format; the second is a well-formed board that names another
  // session.
  for (const damage of [{ extra: 1 }, { sessionId: "other" }]) {
    const text = JSON.stringify({ ...stored, ...damage });
    writeFileSync(file, text);
    await expect(draw(1, [note("b")])).rejects.toThrow("corrupt and cannot be overwritten");
    expect(readFileSync(file, "utf8")).toBe(text);
  }
  board.keeper?.forget("s");
  expect(ask("read", {}).board.revision).toBe(0);
  rmSync(join(root, "whiteboards"), { recursive: true });
  // Even a link to a real folder is refused in place of the store's own.
  symlinkSync(shop, join(root, "whiteboards"));
  expect(() => ask("read", {})).toThrow("corrupt");
});

test("code is read from the session's folder alone, and only as text", () => {
  const write = (name: string, content: string | Buffer) => writeFileSync(join(shop, name), content);
  write("a.ts", "\ufeffconst a = 1;\n");
  // Exactly the limit of 262,144 bytes, which passes; the next file has one byte more and is
  // refused.
  write("full.txt", "x".repeat(262_144));
  write("long.txt", "x".repeat(262_145));
  write("nul.txt", "a\0b");
  // In UTF-8, 0xe9 begins a sequence of three bytes, and here the text ends after it, so decoding
  // fails.
  write("latin.txt", Buffer.from([0x63, 0xe9]));
  symlinkSync(join(root, "sessions.json"), join(shop, "out.json"));
  symlinkSync(join(shop, "a.ts"), join(shop, "in.ts"));
  // The byte order mark of a.ts is dropped in decoding, so it is absent from the expected text.
  const read = (path: string) => ask("readCode", { path }).text;
  expect([read("a.ts"), read("in.ts"), read("full.txt").length]).toEqual([
    "const a = 1;\n",
    "const a = 1;\n",
    262_144,
  ]);
  // The first group fails by the form of the path, the second when the file is looked up, the
  // third by size or content.
  const refused = {
    "Invalid whiteboard content": ["../sessions.json", "/etc/passwd", "a//b"],
    unavailable: ["none.ts", "out.json"],
    "Source previews require": ["long.txt", "nul.txt", "latin.txt"],
  };
  for (const [reason, paths] of Object.entries(refused)) {
    for (const path of paths) expect(() => read(path), path).toThrow(reason);
  }
});
