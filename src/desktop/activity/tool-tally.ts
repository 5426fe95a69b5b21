import type { ToolFamily } from "../../shared/shell-texts/tool-texts.ts";

interface Call {
  family: ToolFamily;
  path: string;
  /** It ended without an error. */
  counted: boolean;
}

/** How many commands a run has carried out and how many files it has changed. */
export class ToolTally {
  readonly #calls = new Map<string, Call>();
  /** Path to the number of counted calls that changed it. */
  readonly #paths = new Map<string, number>();
  commands = 0;

  get files(): number {
    return this.#paths.size;
  }

  start(callId: string, family: ToolFamily, path: string): void {
    if (callId !== "" && !this.#calls.has(callId)) this.#calls.set(callId, { family, path, counted: false });
  }

  /** False for a call that never started. The same call may end twice: what it was worth is undone first. */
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
