import { sessionReferenceRanges } from "../sessions/session-references.ts";
import { withoutSkillText, writtenText } from "./prompt-text.ts";
import { SUBAGENT_MENTION_SOURCE } from "./subagent-names.ts";

const MENTION = new RegExp(`(?:^|\\s)${SUBAGENT_MENTION_SOURCE}`, "gu");

/** An "@name" or "@agent:name" in a prompt: neither a skill's text nor a file's name calls anybody. */
interface AgentMention {
  /** Where the white space before it starts, or the mention itself at the start of the prompt. */
  start: number;
  end: number;
  name: string;
  /** Written with "agent:", so that nothing else can be meant. */
  explicit: boolean;
}

/** The mentions of a prompt, those in the titles of linked sessions left out. */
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

/** Every name that may be an agent's. */
export function agentMentionCandidates(prompt: string): string[] {
  return distinctNames(agentMentions(writtenText(prompt)));
}

/** The names that mean an agent: written with "agent:", or known. */
export function explicitAgentMentions(prompt: string, known: readonly string[] = []): string[] {
  return distinctNames(
    agentMentions(writtenText(prompt)).filter(({ explicit, name }) => explicit || known.includes(name)),
  );
}

/** What was typed, with its attachments, without the mentions of these agents and without any written with "agent:". */
export function withoutAgentMentions(prompt: string, names: readonly string[]): string {
  const typed = withoutSkillText(prompt);
  const removed = agentMentions(writtenText(prompt)).filter(
    ({ explicit, name }) => explicit || names.includes(name),
  );
  return removed.reduceRight((text, { start, end }) => text.slice(0, start) + text.slice(end), typed).trim();
}

const distinctNames = (mentions: readonly AgentMention[]) => [...new Set(mentions.map(({ name }) => name))];
