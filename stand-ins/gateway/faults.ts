import type { JsonRecord } from "../../src/shared/text/json-values.ts";

/** An error that the gateway simulates. Without the optional members the answer is the normal one. */
export interface Fault {
  /** The end of the path: "/responses", "/device/token". */
  route: string;
  /** The number of requests that it affects; 1 by default. */
  times?: number;
  /** The number of requests that are answered normally first. */
  after?: number;
  status?: number;
  headers?: Record<string, string>;
  /** The complete body: bytes, a text, or a value to send as JSON. */
  body?: unknown;
  /** Replaces the pieces of a stream: events, or texts and bytes that are sent unchanged. */
  events?: (JsonRecord | string | Uint8Array)[];
  /** Milliseconds before the head, and between pieces. */
  waitHead?: number;
  waitPiece?: number;
  /** Breaks the connection after this many bytes of the body, or after this many pieces. */
  cutAfterBytes?: number;
  cutAfterEvents?: number;
  /** The body never ends. */
  endless?: boolean;
}

export class FaultList {
  #faults: Fault[] = [];

  add(fault: Fault): void {
    this.#faults.push({ ...fault });
  }

  /** The error for this request, if any. It counts as used. */
  take(path: string): Fault | undefined {
    const fault = this.#faults.find(({ route }) => path.endsWith(route));
    if (!fault) return undefined;
    if (fault.after) {
      fault.after--;
      return undefined;
    }
    fault.times = (fault.times ?? 1) - 1;
    if (fault.times <= 0) this.#faults.splice(this.#faults.indexOf(fault), 1);
    return fault;
  }
}
