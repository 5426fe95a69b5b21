import type { JsonRecord } from "../../../shared/text/json-values.ts";

/** Any frame of the child that is neither a response nor "ready". */
export interface HarnessEventFrame extends JsonRecord {
  type: string;
}

/** What the engine does with a running harness child. */
export interface HarnessChild {
  readonly alive: boolean;
  /** Sends a command and answers the response's data; rejects with `RpcError` when the child refuses it. */
  request(type: string, payload?: JsonRecord): Promise<JsonRecord>;
  /** Sends a frame that answers one of the child's own requests; false when the child is gone. */
  send(frame: JsonRecord): boolean;
  kill(): void;
  pauseOutput(): void;
  resumeOutput(): void;
}
