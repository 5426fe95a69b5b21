import { createHash } from "node:crypto";
import { UNSAFE_TEXT } from "../../shared/text/unsafe-text.ts";
import type { AnalyticsProperties } from "./events.ts";

type PropertyValue = string | number | boolean | null;
export type SafeProperties = Record<string, PropertyValue>;

const MAX_TEXT = 2048;

/** Ids that tell which events belong together; only their digests are sent. */
const CORRELATION_ID_KEYS = new Set(["agent_session_id", "turn_id"]);

const PLAIN_KEYS = new Set([
  "answer_count",
  "attachment_count",
  "cached_input_tokens",
  "command_count",
  "context_window",
  "creation_mode",
  "decision",
  "delivery",
  "duration_ms",
  "execution",
  "edit_tool_call_count",
  "failed_check_count",
  "input_tokens",
  "invocation_form",
  "logs_available",
  "max_context_used_percent",
  "mode",
  "model_changed",
  "new_session",
  "outcome",
  "output_tokens",
  "permission_count",
  "permission_mode",
  "pull_request_target",
  "question_count",
  "review_comment_count",
  "resumed_session",
  "review_scope",
  "run_count",
  "skill_id",
  "skill_id_kind",
  "skill_provider",
  "skill_scope",
  "skill_source",
  "tool_call_count",
  "tool_failure_count",
  "total_tokens",
  "turn_index",
]);

/**
 * The program's own words, which plain properties carry, and the ids of the skills that come with it. A sentence, a
 * path or an address never has this form, so none can leave by mistake.
 */
const OWN_WORD = /^(?:builtin\/)?[A-Za-z0-9][A-Za-z0-9_-]{0,127}$/;

const MODEL_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}(?:[/:][A-Za-z0-9][A-Za-z0-9._-]{0,63}){0,3}$/;

/** The form of a key that was pasted as a model's name. */
const CREDENTIALS = [
  // By how the keys of well-known services begin.
  /(?:^|[/:._-])(?:[spr]k[-_]|ph[cx]_|gh[opusr]_|github_pat_|glpat-|xox[a-z]-|npm_|hf_|pat[-_]|ya29\.)/i,
  /(?:^|[/:._-])(?:api[-_]?key|(?:access|id|refresh)[-_]?token|authorization|bearer|client[-_]?secret|password|private[-_]?key|secret|token)(?:$|[/:._-])/i,
  /(?:^|[/:._-])A[KS]IA[A-Z0-9]{16}(?:$|[/:._-])/,
  /(?:^|[/:._-])AIza[\w-]{32,}(?:$|[/:._-])/,
  /(?:^|[/:._-])eyJ[\w-]{8,}\.[\w-]{8,}(?:$|[/:._-])/i,
];

/** Keeps only known properties, and only values that can reveal nothing of the work itself. */
export function sanitizeAnalyticsProperties(properties: AnalyticsProperties): SafeProperties {
  const safe: SafeProperties = {};
  for (const [key, value] of Object.entries(properties)) {
    if (value === undefined) continue;
    const sent = key === "model" ? analyticsModelId(value) : safeValue(key, value);
    if (sent !== undefined) safe[key] = sent;
  }
  return safe;
}

/** The digest of a model's id; "custom" when the value may not be a model's id. */
export function analyticsModelId(value: unknown): string {
  const isModelId =
    typeof value === "string" && MODEL_ID.test(value) && !CREDENTIALS.some((shape) => shape.test(value));
  return isModelId ? digest(value) : "custom";
}

/** The text if its length and characters are fit for an event, else null. */
export function safeString(value: unknown, maximum = MAX_TEXT): string | null {
  return typeof value === "string" && value !== "" && value.length <= maximum && !UNSAFE_TEXT.test(value)
    ? value
    : null;
}

function safeValue(key: string, value: PropertyValue): PropertyValue | undefined {
  if (CORRELATION_ID_KEYS.has(key)) {
    const id = safeString(value);
    return id === null ? undefined : digest(id);
  }
  if (!PLAIN_KEYS.has(key)) return undefined;
  switch (typeof value) {
    case "string":
      return OWN_WORD.test(value) ? value : undefined;
    case "number":
      return Math.abs(value) <= Number.MAX_SAFE_INTEGER ? value : undefined;
    default:
      return value === null || typeof value === "boolean" ? value : undefined;
  }
}

const digest = (text: string) => `sha256:${createHash("sha256").update(text, "utf8").digest("hex")}`;
