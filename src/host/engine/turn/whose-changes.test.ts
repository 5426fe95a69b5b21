import { utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryRepository, writeFiles } from "../../git/git.fixture.ts";
import { changesOfOthers } from "./whose-changes.ts";

const drive = vi.hoisted(() => ({ keepsOnlySeconds: false }));
vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  const stat = async (path: string) => {
    const found = await real.stat(path);
    if (drive.keepsOnlySeconds) found.mtimeMs -= found.mtimeMs % 1000;
    return found;
  };
  return { ...real, stat };
});

const mine = { others: ["chapter"] };
const perhapsMine = { mayBeOthers: ["chapter"] };
const unknown = { besideCommand: ["chapter"] };

const edited = { only: ["chapter"], edits: [{ path: "chapter", found: "", left: "" }] };

interface Step {
  from: number;
  to?: number;
  over?: number;
  seconds?: boolean;
  /** When the text in the file was written, if the file was moved since. */
  written?: number;
  /** The files that a tool of another session wrote just then. */
  elsewhere?: string[];
}

// Seconds between the step and the change of the file.
test.each([
  ["a tool that wrote it ran", { from: -60, to: 1, only: ["chapter"] }, {}],
  ["a tool that wrote another file ran", { from: -60, to: 1, only: ["other"] }, mine],
  ["a command ran that writes it", { from: -1, to: 1, names: ["chapter"] }, {}],
  ["a command ran for long that writes it", { from: -60, to: 1, names: ["chapter"] }, unknown],
  ["a command ran that may have written it", { from: -1, to: 1, names: ["other"] }, unknown],
  ["a command was over", { from: -61, to: -60 }, perhapsMine],
  ["no command had begun", { from: 60, to: 61 }, mine],
  ["a command began just after it", { from: 1, to: 2, names: ["chapter"] }, perhapsMine],
  ["one did, on a drive without parts of seconds", { from: 1, to: 2, names: ["chapter"], seconds: true }, {}],
  [
    "its text there is not the one that an edit left",
    { from: -1, to: 1, ...edited, seconds: true },
    perhapsMine,
  ],
  [
    "a command moved what was written before",
    { from: -1, to: 1, names: ["chapter"], written: -30 },
    perhapsMine,
  ],
  ["another session's tool wrote it beside a command", { from: -1, to: 1, elsewhere: ["chapter"] }, mine],
  [
    "another session's tool wrote it after one of this session",
    { from: -1, to: 1, only: ["chapter"], elsewhere: ["chapter"] },
    {},
  ],
  ["a killed host may still have worked", { from: -60, over: 1 }, perhapsMine],
  ["a killed host can't have worked any more", { from: -60, over: -1 }, mine],
])("whose a file is that changed when %s", async (_, step, whose) => {
  const { from, to, over, seconds = false, written = 0, elsewhere, ...files }: Step = step;
  drive.keepsOnlySeconds = seconds;
  const root = temporaryRepository();
  writeFiles(root, { chapter: "" });
  const now = Date.now();
  if (written) utimesSync(join(root, "chapter"), now / 1000, now / 1000 + written);
  const startedAt = now + from * 1000;
  const work = {
    since: now - 100_000,
    paths: new Set<string>(),
    steps: [{ notBefore: startedAt, startedAt, ...(to && { endedAt: now + to * 1000 }), ...files }],
    elsewhere: elsewhere ? [{ notBefore: now, startedAt: now, endedAt: now + 1000, only: elsewhere }] : [],
    ...(over && { overAt: now + over * 1000 }),
  };
  expect(await changesOfOthers(root, root, ["chapter"], work, "")).toEqual(whose);
});
