import type { ToolFamily } from "../../shared/activity-texts/tool-texts.ts";

interface Call {
  family: ToolFamily;
  path: string;
  /** The call ended without an error. */
  counted: boolean;
}

/** Counts the commands that a run has carried out and the files that it has changed. */
export class ToolTally {
  readonly #calls = new Map<string, Call>();
  /** For each path, the number of counted calls that changed it. */
  readonly #paths = new Map<string, number>();
  commands = 0;

  get files(): number {
    return this.#paths.size;
  }

  start(callId: string, family: ToolFamily, path: string): void {
    if (callId !== "" && !this.#calls.has(callId)) this.#calls.set(callId, { family, path, counted: false });
  }

  /** Counts the end of a call; false if it never started. A call may end twice: then the first count is undone. */
  end(callId: string, isError: boolean, changedPath: string | undefined): boolean {
    const call = this.#calls.get(callId);
    if (!call) return false;
    this.#score(call, -1);
    if (changedPath) call.path = changedPath;
    call.counted = !isError;
    this.#score(call, 1);
    return true;
  }

  #score({ family, path, counted }: Call, sign: 1 | -1): void {
    if (!counted) return;
    if (family === "shell") this.commands += sign;
    if ((family !== "write" && family !== "edit") || path === "") return;
    const holders = (this.#paths.get(path) ?? 0) + sign;
    if (holders > 0) this.#paths.set(path, holders);
    else this.#paths.delete(path);
  }
}
