export type TranscriptRole = "user" | "assistant" | "toolResult";

/** A message that contains the search text. */
export interface TranscriptHit {
  sessionId: string;
  /** "" when the message has none. */
  messageId: string;
  title: string;
  cwd: string;
  role: TranscriptRole;
  /** Milliseconds since 1970; 0 when unknown. */
  at: number;
  /** The turn to which it belongs, counting hidden messages; -1 before the person's first message. */
  turnIndex: number;
  snippet: string;
  /** The match's position in the snippet. */
  offset: number;
  length: number;
}

/** A found session, with its best match. */
export interface SessionSearchResult extends TranscriptHit {
  /** The number of matches found; 0 when only the title matches. */
  matches: number;
  /** There may be further hits. */
  more: boolean;
  /** The title matches. */
  named: boolean;
}
