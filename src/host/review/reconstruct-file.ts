/*
 * Rebuilds the text that a file had before a series of recorded edits, starting from what is on
 * disk now. The steps are checked for shape and size first, then the path, and only then is the
 * file read. Each step is undone on the result of the one after it, so a single step that does not
 * fit makes the whole answer undefined. Nothing is written to disk.
 */
import { constants } from "node:fs";
import { open } from "node:fs/promises";
import { isAbsolute } from "node:path";
import type { ReviewFile, ReviewStep } from "../../shared/review/review-step.ts";
import { asArray, asRecord } from "../../shared/text/json-values.ts";
import { fileText } from "../files/file-text.ts";
import { canonicalPath, isInsideProject } from "../files/path-containment.ts";
import { reconstructFromAfter } from "./unified-diff.ts";

const MAX_FILE_BYTES = 5 * 1024 * 1024;
const MAX_STEPS = 1000;
const MAX_STEP_BYTES = 10 * 1024 * 1024;

/** Undoes the recorded edits of a file, last first. Undefined when one of them can't be undone. */
export async function reconstructReviewFile(
  folder: string,
  path: string,
  rawSteps: unknown,
): Promise<ReviewFile | undefined> {
  const steps = readSteps(rawSteps);
  // Relative paths are refused, as they would depend on the working directory of the process.
  if (!steps || !isAbsolute(folder) || !isAbsolute(path) || !isInsideProject(path, folder)) return undefined;
  const after = await readText(canonicalPath(path));
  if (after === undefined) return undefined;
  let before: string | undefined = after;
  // The text on disk is the result of the last edit, so only that one can be undone first.
  for (const step of steps.toReversed()) {
    before = reverse(step, path, before);
    if (before === undefined) return undefined;
  }
  return { before, after };
}

/** A deleted file counts as empty. */
async function readText(path: string): Promise<string | undefined> {
  try {
    // Without `O_NONBLOCK`, opening a named pipe that has no writer would hang. The constant is
    // missing on Windows, hence the 0.
    const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    try {
      // Asks the open file and not the path, so the answer is about the same file that is read
      // next.
      const status = await file.stat();
      if (!status.isFile() || status.size > MAX_FILE_BYTES) return undefined;
      const bytes = await file.readFile();
      // A NUL byte marks the file as binary.
      return bytes.includes(0) ? undefined : fileText(bytes);
    } finally {
      await file.close();
    }
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? "" : undefined;
  }
}

/**
 * The text fields that each kind must have. A `Map` finds no inherited names, so a kind such as
 * `toString` is unknown.
 */
const FIELDS = new Map<unknown, readonly string[]>([
  ["patch", ["patch"]],
  ["wrote", ["after"]],
  ["snapshot", ["before", "after"]],
  ["fragment", ["before", "after"]],
] satisfies [ReviewStep["kind"], string[]][]);

function readSteps(value: unknown): ReviewStep[] | undefined {
  const steps = asArray(value) ?? [];
  if (steps.length < 1 || steps.length > MAX_STEPS) return undefined;
  let size = 0;
  const isSound = steps.every((entry) => {
    const step = asRecord(entry);
    // An unknown kind yields undefined here, which `every` counts as a failure.
    return FIELDS.get(step?.kind)?.every((field) => {
      const text = step?.[field];
      if (typeof text !== "string") return false;
      // Adds up over all steps, so the limit holds for the whole list and checking stops once it
      // is passed.
      size += Buffer.byteLength(text);
      return size <= MAX_STEP_BYTES;
    });
  });
  return isSound ? (steps as ReviewStep[]) : undefined;
}

function reverse(step: ReviewStep, path: string, text: string): string | undefined {
  switch (step.kind) {
    case "snapshot":
      return text === step.after ? step.before : undefined;
    case "wrote":
      // Such a step records only the new text, so what it replaced can't be known.
      return undefined;
    case "patch":
      return reconstructFromAfter(path, step.patch, text);
    case "fragment":
      return reverseFragment(text, step.before, step.after);
  }
}

function reverseFragment(text: string, before: string, after: string): string | undefined {
  if (before === after) return text;
  const places = placesOf(after, text);
  const candidates = places.map((place) => text.slice(0, place) + before + text.slice(place + after.length));
  if (candidates.length === 1) return candidates[0];
  // Of several possible places, the right one is that where undoing leaves the earlier text exactly once.
  const retained = candidates.filter((candidate) => placesOf(before, candidate).length === 1);
  // For `ab b` with `ab` changed to `b`, the candidates are `aab b` and `ab ab`. Only the first
  // contains `ab` once, so it is chosen; with no such candidate or several, the answer is
  // undefined.
  return retained.length === 1 ? retained[0] : undefined;
}

function placesOf(part: string, text: string): number[] {
  const places: number[] = [];
  // An empty text is found everywhere and would never move the search on, so the loop would not
  // end.
  if (part === "") return places;
  for (let place = text.indexOf(part); place >= 0; place = text.indexOf(part, place + part.length)) {
    places.push(place);
  }
  return places;
}
