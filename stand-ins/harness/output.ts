import { writeSync } from "node:fs";
import type { JsonRecord } from "../../src/shared/text/json-values.ts";

const STDOUT = 1;

export function sendFrame(frame: JsonRecord): void {
  writeWhole(`${JSON.stringify(frame)}\n`);
}

/**
 * Writes all of `text` to the host, and blocks while the pipe is full. So no output is lost, and the order is kept.
 */
export function writeWhole(text: string | Uint8Array): void {
  let rest: Uint8Array = typeof text === "string" ? Buffer.from(text) : text;
  while (rest.length > 0) {
    try {
      rest = rest.subarray(writeSync(STDOUT, rest));
    } catch (error) {
      const code = (error as NodeJS.ErrnoException).code;
      if (code === "EPIPE") process.exit(0);
      if (code !== "EAGAIN") throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2);
    }
  }
}
