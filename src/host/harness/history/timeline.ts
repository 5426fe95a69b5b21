/*
 * Turns the stored messages into timeline items in one pass. User messages open turns and are
 * stripped of their envelopes, assistant parts become texts, thoughts and tool calls, and a tool
 * result is written into the call that came earlier. A `PastTeller` for each turn appends recorded
 * events to the same item list, so it must be told of each assistant message before that message's
 * items are added, and ended before the next turn starts.
 */
import { unwrapAttachmentPrompt } from "../../../shared/prompts/attachment-block.ts";
import { unwrapSkillPrompt } from "../../../shared/prompts/skill-envelope.ts";
import { asArray, asNumber, asRecord, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import type {
  AgentMode,
  McpAppInstance,
  TimelineItem,
  TimelineTool,
  UserTimelineItem,
} from "../../../shared/timeline/timeline-item.ts";
import { unwrapGoalPrompt } from "../prompts/goal.ts";
import { extractHandoffDeclaration, unwrapHandoffPrompt } from "../prompts/handoff.ts";
import { unwrapSessionReferencePrompt } from "../prompts/session-reference.ts";
import { unwrapUndoneChangesPrompt } from "../prompts/undone-changes.ts";
import { contentText, toolDiffDetail, toolOutput } from "./tool-result.ts";
import { PastTeller, type TurnPast } from "./turn-past.ts";

/**
 * A session as the page shows it, from the messages that the harness stores: the person's prompts without the text
 * that the host added, and each tool call with its result. The maps are by turn index, `apps` by call id.
 */
export function toTimeline(
  messages: readonly unknown[],
  turnModes: ReadonlyMap<number, AgentMode> = new Map(),
  displayPrompts: ReadonlyMap<number, string | null> = new Map(),
  apps: ReadonlyMap<string, McpAppInstance> = new Map(),
  pasts: ReadonlyMap<number, TurnPast> = new Map(),
): TimelineItem[] {
  const items: TimelineItem[] = [];
  let past: PastTeller | undefined;
  // Holds the same objects that are in `items`, so adding a result here changes the item already
  // in the list.
  const calls = new Map<string, TimelineTool>();
  let turns = 0;
  let declaresHandoffs = false;

  for (const [index, message] of messages.map(asRecord).entries()) {
    // Skipped messages count too, so that the same history always gives the same ids.
    const partId = `omp:${index}`;
    if (message?.role === "user") {
      // Has to come before the new teller is made: ending may still add or remove items, and the
      // new one takes the length of the list as the start of its turn.
      past?.end();
      const turnIndex = turns++;
      past = new PastTeller(items, pasts.get(turnIndex));
      const shown = displayPrompts.get(turnIndex);
      // Null hides the prompt, while undefined falls back to the stored message. A recorded prompt
      // is unwrapped too, since it may carry an attachment block.
      const prompt: TypedPrompt =
        shown === null ? { text: "" } : typedPrompt(shown ?? contentText(message.content));
      // Stays true for the rest of the history, so answers given before the first handoff prompt
      // keep their fenced blocks.
      declaresHandoffs ||= prompt.declaresHandoffs === true;
      const mode = turnModes.get(turnIndex);
      const { text, attachments } = prompt;
      // Such a message adds no item, but its turn index is already used, which keeps the maps by
      // turn index aligned.
      if (text.trim() === "" && !attachments) {
        const before = items.findLast((item) => item.kind === "assistant" && !item.synthetic);
        // After a tool's result, the agent was still at work when this arrived.
        const hasAnswered = asRecord(messages[index - 1])?.role === "assistant";
        if (hasAnswered && before?.kind === "assistant") before.final = true;
        continue;
      }
      const item = { kind: "user" as const, text, partId, turnIndex };
      items.push({ ...item, ...(mode && { mode }), ...(attachments && { attachments }), ...timeOf(message) });
    } else if (message?.role === "assistant") {
      // Without a timestamp the time is 0, so recorded events with positive times wait for a later
      // message or the end of the turn.
      past?.tellBefore(asNumber(message.timestamp) ?? 0);
      for (const [slot, part] of (asArray(message.content) ?? []).map(asRecord).entries()) {
        const item = part && assistantItem(part, `${partId}:${slot}`, message, declaresHandoffs, apps);
        if (!item) continue;
        items.push(item);
        // A call without an id is shown but not registered, so that unrelated results without an
        // id can't land on it.
        if (item.kind === "tool" && item.tool.callId !== "") calls.set(item.tool.callId, item.tool);
      }
    } else if (message?.role === "toolResult") {
      const tool = calls.get(str(message.toolCallId));
      // A result that came after an interruption is dropped, and its call stays without output.
      if (tool && !past?.isOver(message)) addResult(tool, message);
    }
  }
  // The last turn has no following prompt that would end it.
  past?.end();
  return items;
}

interface TypedPrompt extends Pick<UserTimelineItem, "text" | "attachments"> {
  declaresHandoffs?: boolean;
}

/** The text that the person typed: removes the host's additions from the outside in. */
export function typedPrompt(text: string): TypedPrompt {
  // The order mirrors the nesting: the goal envelope is the outermost, and a wrong order would
  // leave the inner ones unrecognised.
  const wrapped = unwrapSessionReferencePrompt(unwrapUndoneChangesPrompt(unwrapGoalPrompt(text)));
  const prompt = unwrapHandoffPrompt(wrapped);
  const { request, attachments } = unwrapAttachmentPrompt(prompt);
  return {
    text: unwrapSkillPrompt(request),
    declaresHandoffs: prompt !== wrapped,
    ...(attachments.length > 0 && { attachments }),
  };
}

function assistantItem(
  part: JsonRecord,
  partId: string,
  message: JsonRecord,
  declaresHandoffs: boolean,
  apps: ReadonlyMap<string, McpAppInstance>,
): TimelineItem | undefined {
  if (part.type === "text") {
    // A text that consisted of just the declaration is empty now and gives no item.
    const text = declaresHandoffs ? extractHandoffDeclaration(str(part.text)).text : str(part.text);
    return text.trim() === "" ? undefined : { kind: "assistant", text, partId, ...timeOf(message) };
  }
  if (part.type === "thinking") {
    const text = str(part.thinking);
    return text.trim() === "" ? undefined : { kind: "reasoning", text, partId };
  }
  if (part.type !== "toolCall") return undefined;
  const callId = str(part.id);
  const app = apps.get(callId);
  const tool = { callId, name: str(part.name), args: asRecord(part.arguments) ?? {}, ...(app && { app }) };
  return { kind: "tool", tool, partId };
}

function addResult(tool: TimelineTool, result: JsonRecord): void {
  tool.output = toolOutput(result);
  tool.isError = result.isError === true;
  // A failed call gets its output but no diff, since its details may describe a change that did
  // not happen.
  const detail = tool.isError ? null : toolDiffDetail(tool.name, result);
  if (detail) tool.detail = detail;
}

function timeOf(message: JsonRecord): { at?: number } {
  const at = asNumber(message.timestamp);
  // A time of 0 or less, such as -1, leaves the key out.
  return at !== null && at > 0 ? { at } : {};
}
