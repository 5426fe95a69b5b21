import { expect, test } from "vitest";
import { temporaryRepository, writeFiles } from "../../git/git.fixture.ts";
import { changesOfOthers } from "./whose-changes.ts";

const mine = { others: ["chapter"] };
const perhapsMine = { mayBeOthers: ["chapter"] };

// Seconds between the step and the change of the file.
test.each([
  ["a tool that wrote it ran", { from: -60, to: 1, only: ["chapter"] }, {}],
  ["a tool that wrote another file ran", { from: -60, to: 1, only: ["other"] }, mine],
  ["a short command ran", { from: -1, to: 1 }, {}],
  ["a long command ran", { from: -60, to: 1 }, perhapsMine],
  ["a command was over", { from: -61, to: -60 }, perhapsMine],
  ["no command had begun", { from: 60, to: 61 }, mine],
  ["a killed host may still have worked", { from: -60, over: 1 }, perhapsMine],
  ["a killed host can't have worked any more", { from: -60, over: -1 }, mine],
])("whose a file is that changed when %s", async (_, step, whose) => {
  const { from, to, over, only }: { from: number; to?: number; over?: number; only?: string[] } = step;
  const root = temporaryRepository();
  writeFiles(root, { chapter: "" });
  const now = Date.now();
  const startedAt = now + from * 1000;
  const work = {
    since: now - 100_000,
    paths: new Set<string>(),
    steps: [
      { notBefore: startedAt, startedAt, ...(to && { endedAt: now + to * 1000 }), ...(only && { only }) },
    ],
    ...(over && { overAt: now + over * 1000 }),
  };
  expect(await changesOfOthers(root, root, ["chapter"], work)).toEqual(whose);
});
