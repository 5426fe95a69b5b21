import { sessionReferenceRanges } from "../sessions/session-references.ts";
import { withoutSkillText, writtenText } from "./prompt-text.ts";
import { SUBAGENT_MENTION_SOURCE } from "./subagent-names.ts";

const MENTION = new RegExp(`(?:^|\\s)${SUBAGENT_MENTION_SOURCE}`, "gu");

/** An "@name" or "@agent:name" in a prompt. Texts of skills and names of files are not searched. */
interface AgentMention {
  /** The start of the white space before it, or of the mention itself at the beginning of the prompt. */
  start: number;
  end: number;
  name: string;
  /** Written with "agent:", so that no other meaning is possible. */
  explicit: boolean;
}

/** The mentions in a prompt, without those in titles of linked sessions. */
function agentMentions(prompt: string): AgentMention[] {
  const references = sessionReferenceRanges(prompt);
  const mentions = Array.from(prompt.matchAll(MENTION), (match): AgentMention => {
    const [text, marker, name = ""] = match;
    return { start: match.index, end: match.index + text.length, name, explicit: marker !== undefined };
  });
  return mentions.filter(
    ({ start, end }) => !references.some((reference) => start < reference.end && end > reference.start),
  );
}

/** All names in a prompt that may be an agent's. */
export function agentMentionCandidates(prompt: string): string[] {
  return distinctNames(agentMentions(writtenText(prompt)));
}

/** The names that certainly mean an agent: those with "agent:", and known ones. */
export function explicitAgentMentions(prompt: string, known: readonly string[] = []): string[] {
  return distinctNames(
    agentMentions(writtenText(prompt)).filter(({ explicit, name }) => explicit || known.includes(name)),
  );
}

/** The typed text with its attachments, without mentions of these agents and without those that have "agent:". */
export function withoutAgentMentions(prompt: string, names: readonly string[]): string {
  const typed = withoutSkillText(prompt);
  const removed = agentMentions(writtenText(prompt)).filter(
    ({ explicit, name }) => explicit || names.includes(name),
  );
  return removed.reduceRight((text, { start, end }) => text.slice(0, start) + text.slice(end), typed).trim();
}

const distinctNames = (mentions: readonly AgentMention[]) => [...new Set(mentions.map(({ name }) => name))];
