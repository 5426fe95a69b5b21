import type { JsonRecord } from "../../../src/shared/text/json-values.ts";

/** One entry of a conversation, independent of the protocol. */
export type Entry =
  | { kind: "user"; text: string; images?: number }
  | { kind: "assistant"; text: string }
  | { kind: "call"; id: string; name: string; args: JsonRecord }
  | { kind: "result"; callId: string; text: string };

export interface Dialogue {
  instructions: string;
  entries: Entry[];
  tools: { name: string; parameters: JsonRecord }[];
  /** The server's address, which also has a page to practise on. */
  origin?: string;
  /** Whether the request asks for thinking. */
  thinks: boolean;
}

/** An answer of the practice model: a text, or one tool call. */
export interface Turn {
  reasoning?: string;
  text?: string;
  call?: { name: string; args: JsonRecord };
}
