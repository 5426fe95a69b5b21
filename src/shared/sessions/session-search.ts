export type TranscriptRole = "user" | "assistant" | "toolResult";

/** A message that contains what was searched. */
export interface TranscriptHit {
  sessionId: string;
  /** "" when the message has none. */
  messageId: string;
  title: string;
  cwd: string;
  role: TranscriptRole;
  /** Milliseconds since 1970; 0 when unknown. */
  at: number;
  /** The turn it belongs to, hidden messages counted; -1 before the person's first message. */
  turnIndex: number;
  snippet: string;
  /** Where the match stands in the snippet. */
  offset: number;
  length: number;
}

/** A session that was found, with its best hit. */
export interface SessionSearchResult extends TranscriptHit {
  /** How many hits were counted; 0 when only the title matches. */
  matches: number;
  /** There may be further hits. */
  more: boolean;
  /** The title matches. */
  named: boolean;
}
