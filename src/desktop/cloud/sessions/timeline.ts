/*
 * Turns the agent's stored message list into timeline entries, and on the way fills the session's
 * view with what those entries already show. The view is shared with the live stream and the
 * reread at a turn's end, so texts, calls and usage noted here are not told a second time. The
 * stream is followed before the list is requested, so both may bring the same part. Once the
 * entries are built, the agent's state is asked for, which may mark the session busy or emit a
 * failure.
 */
import { typedPrompt } from "../../../host/harness/history/timeline.ts";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import type { SessionTimeline } from "../../../shared/protocol/agent-events.ts";
import { asArray, asNumber, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import { readConversation, wake } from "./conversations.ts";
import { follow, isAtWork, type Sleep, statusOf } from "./event-follower.ts";
import { callOf, noteCall, spokenText } from "./parts.ts";
import { type CloudSession, hasTurn, noteAuthor } from "./session-state.ts";
import { describeCloudFailure, isToldAlready, noteBusy } from "./turn-end.ts";
import { countUsage, isFinishedAnswer, shownUsage } from "./usage.ts";

/** The session's history, which only the agent keeps. Reading it wakes the session's computer. */
export async function readTimeline(session: CloudSession, sleep: Sleep): Promise<SessionTimeline> {
  await wake(session);
  follow(session, sleep);
  // Taken before the request: if usage is announced while the list is on its way, the revision
  // differs and the older figure from the list does not replace it.
  const { usageRevision } = session;
  const { answer } = await readConversation(session, "/message");
  const rows = asArray(answer);
  const { view } = session;
  const entries: TimelineItem[] = [];
  let latest: TokenUsage | undefined;
  for (const row of (rows ?? []).map(asRecord)) {
    const message = asRecord(row?.info);
    const [id, role] = [asString(message?.id), asString(message?.role)];
    if (!message || !id || (role !== "user" && role !== "assistant")) continue;
    noteAuthor(session, id, role);
    // What is still being written is read once more at the end of its turn.
    if (role === "user" || isFinishedAnswer(message)) view.shownMessages.add(id);
    if (isFinishedAnswer(message)) {
      // Without this, the reread at the turn's end would announce old usage as new.
      view.announced.add(id);
      latest = countUsage(session, message) ?? latest;
    }
    const parts = (asArray(row?.parts) ?? []).map(asRecord).filter((part) => part !== null);
    entries.push(
      ...(role === "user" ? requestIn(id, message, parts) : answerIn(session, id, message, parts)),
    );
  }
  // An empty list counts too, with a total of 0; an answer that is no list leaves the total
  // unknown.
  if (rows) view.isUsageWhole = true;
  if (latest && (!view.lastUsage || session.usageRevision === usageRevision)) view.lastUsage = latest;
  await learnState(session);
  const usage = shownUsage(session);
  return { entries: numbered(entries), ...(usage && { usage }) };
}

function requestIn(id: string, message: JsonRecord, parts: readonly JsonRecord[]): TimelineItem[] {
  return parts.flatMap((part, index) => {
    const { text } = typedPrompt(spokenText(part));
    if (text.trim() === "") return [];
    const partId = asString(part.id) ?? `${id}:${index}`;
    return { kind: "user" as const, text, partId, turnIndex: 0, ...timeOf(message) };
  });
}

function answerIn(
  session: CloudSession,
  id: string,
  message: JsonRecord,
  parts: readonly JsonRecord[],
): TimelineItem[] {
  return parts.flatMap((part, index): TimelineItem | [] => {
    const known = asString(part.id);
    const partId = known ?? `${id}:${index}`;
    const tool = callOf(part);
    if (tool) {
      // A call still running is noted only as started, so its end is still emitted when it comes.
      noteCall(session, tool);
      return { kind: "tool", tool, partId };
    }
    const text = spokenText(part);
    if (text.trim() === "") return [];
    // An event may have brought more of it while the history was on its way.
    if (known && !session.view.texts.get(known)?.startsWith(text)) session.view.texts.set(known, text);
    return { kind: "assistant", text, partId, ...timeOf(message) };
  });
}

function timeOf({ time }: JsonRecord): { at?: number } {
  const at = asNumber(asRecord(time)?.created);
  return at !== null && at > 0 ? { at } : {};
}

/**
 * Counts user entries, not messages: user, assistant, user gives the user entries 0 and 1, and a
 * request with two text parts takes two numbers.
 */
function numbered(entries: readonly TimelineItem[]): TimelineItem[] {
  let turns = 0;
  return entries.map((entry) => (entry.kind === "user" ? { ...entry, turnIndex: turns++ } : entry));
}

/** Catches up with a turn that this program did not start, and with a failure that it has not shown. */
async function learnState(session: CloudSession): Promise<void> {
  const status = await statusOf(session);
  if (!status) return;
  if (isAtWork(status)) {
    noteBusy(session);
    return;
  }
  // The order matters: isToldAlready also records the failure as told, so it runs only when the
  // failure would be shown. During a turn, the failure is left to that turn's end.
  const isNews = status.type === "idle" && status.error && !hasTurn(session);
  if (!isNews || isToldAlready(session, status.error)) return;
  session.emit({ type: "error", message: describeCloudFailure(status.error) });
}
