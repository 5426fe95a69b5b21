/** Marks a card that a subagent raised on behalf of its parent session. */
export interface InteractionSubagent {
  runId: string;
  name: string;
}

export interface QuestionOption {
  label: string;
  description: string;
}

export interface Question {
  question: string;
  header: string;
  options: QuestionOption[];
  /** Several options may be chosen. */
  multiple?: true;
  /** A text of one's own is allowed; always so when there are no options. */
  custom?: true;
}

/** A card with one to eight questions to the person. */
export interface QuestionRequest {
  id: string;
  sessionID: string;
  questions: Question[];
  subagent?: InteractionSubagent;
  tool?: { messageID: string; callID: string };
}

/** A card that asks for consent to what a tool wants to do. */
export interface PermissionRequest {
  id: string;
  sessionID: string;
  tool: string;
  title: string;
  description: string;
  resources: string[];
  /** Under this key an approval for the rest of the session is remembered. */
  grantKey: string;
  /** "view": belongs to an open app view and outlives the turn. */
  lifetime?: "view";
  subagent?: InteractionSubagent;
  call?: { messageID?: string; callID?: string };
}

export type PermissionReply = "once" | "session" | "reject";
/** One list of chosen texts for each question. */
export type QuestionAnswers = string[][];
