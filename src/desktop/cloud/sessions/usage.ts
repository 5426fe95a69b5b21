import { messageModelId, readUsage } from "../../../host/models/token-usage.ts";
import { getEntry } from "../../../host/sessions/registry-store.ts";
import { getDesktopSettings } from "../../../host/settings/desktop-settings.ts";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import { asArray, asNumber, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { askAgent } from "../agent-client.ts";
import { conversationPath } from "./conversations.ts";
import type { CloudSession } from "./session-state.ts";

/** An answer of the agent to which nothing is added any more; only these tell what was used. */
export const isFinishedAnswer = (message: JsonRecord): boolean =>
  message.role === "assistant" &&
  (asNumber(asRecord(message.time)?.completed) !== null || asString(message.finish) !== null);

function usageOf(session: CloudSession, message: JsonRecord, model?: string): TokenUsage | null {
  if (!isFinishedAnswer(message)) return null;
  const chosen = model ?? session.run?.model ?? getEntry(session.id)?.model ?? getDesktopSettings().model;
  return readUsage(message, messageModelId(message, chosen.trim()));
}

/** Counts a message's usage, once; answers what it is counted with. */
export function countUsage(session: CloudSession, message: JsonRecord): TokenUsage | undefined {
  const id = asString(message.id);
  const usage = usageOf(session, message);
  if (id && usage) record(session, id, usage);
  return id ? session.view.usageOf.get(id) : undefined;
}

function record({ view }: CloudSession, id: string, usage: TokenUsage): boolean {
  if (view.usageOf.has(id)) return false;
  view.usageOf.set(id, usage);
  view.totalTokens += usage.inputTokens + usage.outputTokens;
  return true;
}

/** The usage last shown, with the session's total where that is known. */
export function shownUsage({ view }: CloudSession): TokenUsage | undefined {
  const { lastUsage, isUsageWhole, totalTokens } = view;
  return lastUsage && { ...lastUsage, ...(isUsageWhole && { totalTokens }) };
}

/** Tells what a message used when it has just finished: as new once, and otherwise at most what changed in total. */
export function announceUsage(session: CloudSession, message: JsonRecord, model?: string): void {
  const { view } = session;
  const id = asString(message.id);
  const usage = usageOf(session, message, model);
  if (!id || !usage) return;
  const isNew = record(session, id, usage);
  if (view.announced.has(id)) {
    if (!isNew || !view.isUsageWhole) return;
    view.lastUsage ??= usage;
    tellSnapshot(session);
    return;
  }
  view.announced.add(id);
  view.lastUsage = usage;
  session.usageRevision++;
  session.emit({ type: "usage", usage: shownUsage(session) ?? usage });
}

function tellSnapshot(session: CloudSession): void {
  const usage = shownUsage(session);
  if (usage) session.emit({ type: "usage-snapshot", usage });
}

/**
 * Counts what the conversation used before, once. `isHistory`: no turn of ours is in it, so nothing in it is announced
 * as new later.
 */
export async function countEarlierUsage(session: CloudSession, isHistory: boolean): Promise<void> {
  const { view, conversationId, usageRevision } = session;
  if (view.isUsageWhole || !conversationId || !session.isConfirmed) return;
  // Without it no total is shown; the next prompt tries again.
  const answer = await askAgent(session.id, conversationPath(conversationId, "/message")).catch(() => null);
  const rows = asArray(answer);
  if (!rows || session.view !== view || !session.isCurrent()) return;
  let latest: TokenUsage | undefined;
  for (const row of rows) {
    const message = asRecord(asRecord(row)?.info);
    const id = asString(message?.id);
    if (!message || !id || !isFinishedAnswer(message)) continue;
    if (isHistory) view.announced.add(id);
    latest = countUsage(session, message) ?? latest;
  }
  view.isUsageWhole = true;
  const isLatest = isHistory && session.usageRevision === usageRevision;
  if (latest && (!view.lastUsage || isLatest)) view.lastUsage = latest;
  tellSnapshot(session);
}
