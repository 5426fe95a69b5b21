import { entryAt } from "../../../files/entry-at.ts";

/** A tool, command or hook that ran: from when to when, and which files it may have written. */
export interface WorkStep {
  /** The host may learn late that a step has begun: the true time is between these two. */
  notBefore: number;
  startedAt: number;
  endedAt?: number;
  /** The only files that the step may have written, as it names them. Absent: any file. */
  only?: readonly string[];
  /** Files that a command says it writes, though it may write others too. */
  names?: readonly string[];
  /** When these files had last been written as it began. */
  savedBefore?: readonly (readonly [path: string, at: number])[];
  /** It is a command whose text names neither git nor a program that runs it. */
  isWithoutGit?: boolean;
  /** What the step found in the files that it edited, and what it left there. Absent: unknown. */
  edits?: readonly FileEdit[];
}

/** Digests of a file's text before and after an edit; absent where the tool does not tell the text. */
export interface FileEdit {
  path: string;
  found?: string;
  left?: string;
}

/** All work for one request that may have written files: by its agent, its subagents and its hooks. */
export interface TurnWork {
  since: number;
  /** Set when the end was not seen: nothing can have been written after this time. */
  overAt?: number;
  /** The files that tools say they wrote. */
  readonly paths: Set<string>;
  readonly steps: WorkStep[];
  /** What the tools of other sessions have written meanwhile; `only` has full paths. */
  readonly elsewhere: WorkStep[];
}

export const newWork = (): TurnWork => ({ since: Date.now(), paths: new Set(), steps: [], elsewhere: [] });

export function beginStep(work: TurnWork, notBefore = Date.now()): WorkStep {
  const step = { notBefore, startedAt: Date.now() };
  work.steps.push(step);
  return step;
}

/** A step that waited for the person's permission, always the last one, begins with the answer. */
export function beginsNow(steps: Iterable<WorkStep> = []): void {
  const asked = [...steps].at(-1);
  if (!asked) return;
  asked.notBefore = asked.startedAt = Date.now();
  if (asked.names) noteNames(asked, asked.names);
}

/** Notes which files a command names. The person may have saved them since the request began, or while a card waited. */
export function noteNames(step: WorkStep, names: readonly string[]): void {
  step.names = names;
  step.savedBefore = names.flatMap((path) => {
    const file = entryAt(path);
    return file ? [[path, file.mtimeMs] as const] : [];
  });
}
