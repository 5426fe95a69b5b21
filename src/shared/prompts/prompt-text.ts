import { t } from "../language/ui-language.ts";
import { nameSessionReferences } from "../sessions/session-references.ts";
import { cutText } from "../text/cut-text.ts";
import { unwrapAttachmentPrompt } from "./attachment-block.ts";
import { unwrapSkillPrompt } from "./skill-envelope.ts";
import { SUBAGENT_MENTION_SOURCE } from "./subagent-names.ts";

const MAX_TITLE = 60;
const AGENT_MENTION = new RegExp(`(?<=^|\\s)${SUBAGENT_MENTION_SOURCE}`, "gu");

/** The title of a session whose first prompt is `text`. */
export function sessionTitle(text: string): string {
  const prompt = promptText(text);
  if (prompt === "") return t("Sessão sem título", "Untitled session");
  return prompt.length > MAX_TITLE ? `${cutText(prompt, MAX_TITLE).trimEnd()}…` : prompt;
}

/** The person's own text, without that of a skill and without names of files. */
export function writtenText(prompt: string): string {
  return unwrapSkillPrompt(unwrapAttachmentPrompt(prompt).request);
}

/** The prompt as it was typed, with its attachments: a skill's text is replaced by its invocation. */
export function withoutSkillText(prompt: string): string {
  const { request } = unwrapAttachmentPrompt(prompt);
  return unwrapSkillPrompt(request) + prompt.slice(request.length);
}

/** A stored prompt as one plain line, without attachments, skill text, mention marks and links. */
export function promptText(text: string): string {
  return nameSessionReferences(withoutMentionMechanism(writtenText(text)))
    .replace(/\s+/g, " ")
    .trim();
}

/** "@agent:name" becomes "@name". */
export function withoutMentionMechanism(text: string): string {
  return text.replace(AGENT_MENTION, "@$2");
}
