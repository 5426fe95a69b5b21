import type { JsonRecord } from "../../src/shared/text/json-values.ts";

/** Something that goes wrong on request. Without any of the optional members the answer is the usual one. */
export interface Fault {
  /** How the path ends: "/responses", "/device/token". */
  route: string;
  /** For how many requests; once, when absent. */
  times?: number;
  /** How many requests pass unharmed first. */
  after?: number;
  status?: number;
  headers?: Record<string, string>;
  /** The whole body: bytes, a text, or something to send as JSON. */
  body?: unknown;
  /** The pieces of a stream in place of the real ones: events, or texts and bytes sent as they are. */
  events?: (JsonRecord | string | Uint8Array)[];
  /** Milliseconds before the head, and between pieces. */
  waitHead?: number;
  waitPiece?: number;
  /** The connection breaks after so many bytes of the body, or after so many pieces. */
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

  /** The fault that this request meets, counted off. */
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
