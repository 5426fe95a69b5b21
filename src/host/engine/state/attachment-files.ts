/** The files that a person attached. Absent where nobody keeps any. */
export interface AttachmentFiles {
  /** Gives what belongs to a draft, or to a session that takes another id, to `sessionId`. */
  claim(previousKey: string, sessionId: string): void;
  remove(sessionId: string): void;
}
