import type { JsonRecord } from "../../../shared/text/json-values.ts";

/** Any frame of the child that is neither a response nor "ready". */
export interface HarnessEventFrame extends JsonRecord {
  type: string;
}

/** What the engine does with a running harness child. */
export interface HarnessChild {
  readonly alive: boolean;
  /** Sends a command and answers its result; rejects with `RpcError` when the child refuses. */
  request(type: string, payload?: JsonRecord): Promise<JsonRecord>;
  /** Answers a request of the child; false when the child is gone. */
  send(frame: JsonRecord): boolean;
  kill(): void;
  pauseOutput(): void;
  resumeOutput(): void;
}
