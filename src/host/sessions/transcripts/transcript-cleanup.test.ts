import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { removeTranscript, sweepOrphanTranscripts, transcriptFolder } from "./transcript-cleanup.ts";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "transcripts-"));
  vi.stubEnv("VORQ_STORE_ROOT", join(root, "store"));
  mkdirSync(transcriptFolder(), { recursive: true });
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true, force: true });
});

const MINUTE = 60_000;
function transcript(name: string, ageMinutes = 120, folder = transcriptFolder()): string {
  const file = join(folder, name);
  writeFileSync(file, "");
  const at = new Date(Date.now() - ageMinutes * MINUTE);
  utimesSync(file, at, at);
  return file;
}
const register = (sessions: unknown) =>
  writeFileSync(join(root, "store", "sessions.json"), JSON.stringify(sessions));

test("the sweep removes old conversations that nobody names, and only those", () => {
  const forgotten = transcript("forgotten.jsonl", 61);
  const kept = [
    transcript("fresh.jsonl", 59),
    transcript("notes.txt"),
    transcript("live.jsonl"),
    transcript("of-unreadable-entry.jsonl"),
    transcript("through-a-link.jsonl"),
  ];
  symlinkSync(join(root, "store"), join(root, "link"));
  register({
    a: { cwd: "/a", ompSessionFile: kept[2] },
    later: { cwd: "/a", harness: "of a later version", ompSessionFile: kept[3] },
    linked: { cwd: "/a", ompSessionFile: join(root, "link/harness/sessions/through-a-link.jsonl") },
  });
  expect(sweepOrphanTranscripts()).toBe(1);
  expect(existsSync(forgotten)).toBe(false);
  expect(kept.filter((file) => !existsSync(file))).toEqual([]);
});

test("no readable registry, no sweep", () => {
  const file = transcript("live.jsonl");
  writeFileSync(join(root, "store", "sessions.json"), "{ damaged");
  expect(sweepOrphanTranscripts(file)).toBe(0);
  expect(existsSync(file)).toBe(true);
});

test("a session's own file goes wherever it lies, but no foreign folder is swept", () => {
  const elsewhere = join(root, "project");
  mkdirSync(elsewhere);
  const own = transcript("own.jsonl", 120, elsewhere);
  const foreign = transcript("dataset.jsonl", 120, elsewhere);
  register({ a: { cwd: "/a", ompSessionFile: own }, b: { cwd: "/b" } });
  expect(removeTranscript("b")).toBeNull();
  expect(removeTranscript("a")).toBe(own);
  expect(existsSync(own)).toBe(false);
  expect(sweepOrphanTranscripts(own)).toBe(0);
  expect(existsSync(foreign)).toBe(true);
});
