import type { HarnessEventFrame } from "../../harness/child/harness-child.ts";
import { STARTUP_EARLY_FRAME_BYTES, STARTUP_EARLY_FRAME_LIMIT } from "../limits.ts";

/** Keeps the frames that a child sends before its session is known, and later passes all frames on. */
export class EarlyFrames {
  readonly #onExcess: () => void;
  #kept: HarnessEventFrame[] = [];
  #bytes = 0;
  #receiver: ((frame: HarnessEventFrame) => void) | undefined;
  exceeded = false;

  constructor(onExcess: () => void) {
    this.#onExcess = onExcess;
  }

  receive(frame: HarnessEventFrame): void {
    if (this.#receiver) this.#receiver(frame);
    else if (!this.exceeded) this.#keep(frame);
  }

  /** The frames kept so far come first. */
  passTo(receiver: (frame: HarnessEventFrame) => void): void {
    this.#receiver = receiver;
    const kept = this.#kept;
    this.#kept = [];
    for (const frame of kept) receiver(frame);
  }

  #keep(frame: HarnessEventFrame): void {
    this.#bytes += Buffer.byteLength(JSON.stringify(frame));
    if (this.#kept.length < STARTUP_EARLY_FRAME_LIMIT && this.#bytes <= STARTUP_EARLY_FRAME_BYTES) {
      this.#kept.push(frame);
      return;
    }
    this.exceeded = true;
    this.#kept = [];
    this.#onExcess();
  }
}
