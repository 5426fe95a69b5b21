import {
  isSessionReferenceId,
  MAX_SESSION_CONTEXT_ID_BYTES,
} from "../../../shared/sessions/session-references.ts";
import { asRecord } from "../../../shared/text/json-values.ts";
import { boundedSessionId, parseSessionText } from "../../../shared/text/session-text.ts";

export const READ_SESSION_CONTEXT_TOOL_NAME = "read_session_context";
export const MIN_SESSION_CONTEXT_BYTES = 1024;
export const DEFAULT_SESSION_CONTEXT_BYTES = 16_384;
export const MAX_SESSION_CONTEXT_BYTES = 32_768;
export const MAX_SESSION_CONTEXT_QUERY_CODE_POINTS = 4000;

/** "relevant" answers a question; "handoff" is a summary for another agent that continues the work. */
export type SessionContextStrategy = "relevant" | "handoff";

/** An agent's question to an earlier session. */
export interface ReadSessionContextInput {
  sessionId: string;
  query: string;
  strategy: SessionContextStrategy;
  /** Limit for the answer as JSON. */
  maxBytes?: number;
}

const INPUT_KEYS = ["sessionId", "query", "strategy", "maxBytes"];

export function parseReadSessionContextInput(value: unknown): ReadSessionContextInput {
  const record = asRecord(value);
  if (!record || !Object.keys(record).every((key) => INPUT_KEYS.includes(key))) {
    throw new Error("Invalid session context input");
  }
  const { strategy = "relevant", maxBytes } = record;
  const sessionId = readSessionId(record.sessionId);
  if (!sessionId) throw new Error("Invalid session context sessionId");
  if (strategy !== "relevant" && strategy !== "handoff") throw new Error("Invalid session context strategy");
  const query = parseSessionText(record.query, {
    maxCodePoints: MAX_SESSION_CONTEXT_QUERY_CODE_POINTS,
    lineBreaks: "normalize",
  })?.trim();
  if (!query) throw new Error("Invalid session context query");
  if (maxBytes === undefined) return { sessionId, query, strategy };
  if (!isByteLimit(maxBytes)) throw new Error("Invalid session context maxBytes");
  return { sessionId, query, strategy, maxBytes };
}

function readSessionId(value: unknown): string | undefined {
  const id = boundedSessionId(value, MAX_SESSION_CONTEXT_ID_BYTES);
  if (!id || !isSessionReferenceId(id)) return undefined;
  return parseSessionText(id, { maxCodePoints: MAX_SESSION_CONTEXT_ID_BYTES, lineBreaks: "forbid" });
}

const isByteLimit = (value: unknown): value is number =>
  Number.isSafeInteger(value) &&
  (value as number) >= MIN_SESSION_CONTEXT_BYTES &&
  (value as number) <= MAX_SESSION_CONTEXT_BYTES;
