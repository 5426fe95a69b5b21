/*
 * Tests what becomes of a recorded message when two engines share one folder of turn records, and
 * which attachment folders a session holds once its request names files. The clock is fake, so the
 * 30 seconds after which given-back texts are withdrawn pass at once.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { attachmentBlock } from "../../../shared/prompts/attachment-block.ts";
import { temporaryFolder, temporaryStore } from "../../files/temporary-folder.fixture.ts";
import { attachmentDir, attachmentFolders } from "../../sessions/attachments/attachment-owners.ts";
import type { Engine } from "../state/engine.ts";
import { recordMessage, takeBackLeftBehind } from "./message-record.ts";
import { TurnLog } from "./turn-log.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

/**
 * Holds just the fields that these calls touch, hence the cast. With `trusted` false and no
 * `mentions`, the whole prompt is stored as `unsent`.
 */
const workbench = (folder: string) =>
  ({
    turns: new TurnLog(() => folder),
    leftBehind: new Map(),
    returned: new Map(),
    authority: { disposed: false },
    deliveries: { trusted: () => false },
  }) as unknown as Engine;

const send = (engine: Engine, prompt: string) =>
  recordMessage(engine, "s", { prompt, mode: "build", shownTurn: 0, fromPerson: true });

test("a request that two workbenches have given back and one has sent again stays on record", () => {
  const folder = temporaryFolder();
  const [one, other] = [workbench(folder), workbench(folder)];
  send(one, "lost");
  for (const engine of [one, other])
    expect(takeBackLeftBehind(engine, "s", 0)).toMatchObject([{ text: "lost" }]);
  // Moves `Date.now()` too, so the second record gets another `startedAt`. That difference is how
  // the first workbench tells that turn 0 is no longer the message it gave back.
  vi.advanceTimersByTime(1000);
  send(other, "lost");
  // Runs the first workbench's pending timer, which must leave the new record alone.
  vi.advanceTimersByTime(60_000);
  expect([...other.turns.read("s")]).toMatchObject([[0, { unsent: "lost" }]]);
});

test("a session keeps the files that its request names, whichever draft they were stored for", () => {
  temporaryStore();
  mkdirSync(attachmentDir("draft-1"), { recursive: true });
  const attached = ["draft-1", "gone"].map((draft) => {
    // No folder exists for the draft "gone", so the session must not list it.
    return { path: join(attachmentDir(draft), "a.png"), width: 1, height: 1 };
  });
  send(workbench(temporaryFolder()), `Build this${attachmentBlock(attached)}`);
  expect(attachmentFolders("s")).toEqual(["draft-1", "s"].map(attachmentDir));
});
