import type { JsonRecord } from "../../../src/shared/text/json-values.ts";

/** One entry of what a model is given to read, whatever protocol brought it. */
export type Entry =
  | { kind: "user"; text: string; images?: number }
  | { kind: "assistant"; text: string }
  | { kind: "call"; id: string; name: string; args: JsonRecord }
  | { kind: "result"; callId: string; text: string };

export interface Dialogue {
  instructions: string;
  entries: Entry[];
  tools: { name: string; parameters: JsonRecord }[];
  /** Where the model is asked: the same server has a page to practise on. */
  origin?: string;
  /** A thought level was asked for. */
  thinks: boolean;
}

/** What the practice model answers: a text, or one call. */
export interface Turn {
  reasoning?: string;
  text?: string;
  call?: { name: string; args: JsonRecord };
}
