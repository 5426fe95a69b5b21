import { REQUESTED_RESULT_START } from "../../../src/shared/prompts/subagent-results.ts";
import { sessionReferenceRanges } from "../../../src/shared/sessions/session-references.ts";
import { asRecord, asString, type JsonRecord } from "../../../src/shared/text/json-values.ts";

const ENVELOPES = ["VORQ_CODE_GOAL_V1\n", "VORQ_CODE_HANDOFF_V1\n", "VORQ_SKILL_ENVELOPE_V1\n"];
const TRAILERS = [
  "<referenced_task_context>",
  "<undone_changes>",
  "VORQ_CODE_ATTACHMENTS_V1",
  REQUESTED_RESULT_START,
];

/** What the person typed, without the additions of the workbench. */
export function requestText(message: string): string {
  let text = unwrapped(message);
  for (const trailer of TRAILERS) {
    const end = text.indexOf(trailer);
    if (end >= 0) text = text.slice(0, end);
  }
  return withoutReferences(text).trim();
}

/** The request with the workbench's notes, without the envelope around them. */
export function unwrapped(message: string): string {
  const envelope = ENVELOPES.find((line) => message.startsWith(line));
  const request = envelope && asString(leadingJson(message.slice(envelope.length))?.request);
  return request ? unwrapped(request) : message;
}

/** Removes references to earlier sessions, whose titles often look like requests themselves. */
function withoutReferences(text: string): string {
  return sessionReferenceRanges(text).reduceRight(
    (rest, { start, end }) => rest.slice(0, start) + rest.slice(end),
    text,
  );
}

/** Parses the JSON object at the beginning of a text and ignores the rest. */
function leadingJson(text: string): JsonRecord | null {
  let depth = 0;
  for (const token of text.matchAll(/"(?:[^"\\]|\\.)*"|[{}]/g)) {
    if (token[0] === "{") depth++;
    else if (token[0] === "}" && --depth === 0) {
      try {
        return asRecord(JSON.parse(text.slice(0, token.index + 1)));
      } catch {
        return null;
      }
    }
  }
  return null;
}
