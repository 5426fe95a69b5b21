import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import { getLanguage } from "../../../shared/language/ui-language.ts";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import type { SessionTimeline } from "../../../shared/protocol/agent-events.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { productHarnessError } from "../../harness/child/harness-names.ts";
import { replayUsage } from "../../harness/history/usage.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import { transcriptOf } from "../../sessions/transcripts/transcript-file.ts";
import { writeFailure } from "../../state/state-directory.ts";
import type { SubagentManager } from "../../subagents/runs/subagent-manager.ts";
import { ensureSession } from "../children/open-session.ts";
import { keepForNextRequest, retireOutrun } from "../children/retire-idle.ts";
import { offerToolsAhead } from "../host-tools/prepare-host-tools.ts";
import { assertCurrentMemory } from "../memory/project-memory-guard.ts";
import { sessionNotFound } from "../messages.ts";
import { returnedRequests, takeBackLeftBehind, waitingMessages } from "../records/message-record.ts";
import { storedModes } from "../records/stored-modes.ts";
import { undoneTurns } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";
import type { CardTable } from "../state/sessions/card-table.ts";
import { contextWindow, type LiveSession } from "../state/sessions/live-session.ts";
import { readHistory } from "./read-history.ts";
import { timelineEntries } from "./timeline-entries.ts";
import { watchForTurns } from "./usage-seed.ts";

/** The session's history as the page shows it, with the cards that are still open. The caller holds the session. */
export async function readTimeline(engine: Engine, sessionId: string): Promise<SessionTimeline> {
  const entry = engine.registry.getEntry(sessionId);
  if (!entry) throw new Error(sessionNotFound());
  const subagents = entry.subagent ? undefined : engine.subagents?.obtain();
  retireOutrun(engine, sessionId);
  const live = engine.table.running(sessionId);
  const known = isAtRest(engine, sessionId, live) && engine.histories.get(sessionId, stampOf(entry));
  if (known) {
    const { entries, usage } = known;
    const around = surroundings(sessionId, live?.cards, subagents, usage);
    const unsent = returnedRequests(engine, sessionId);
    return {
      entries,
      ...(unsent.length > 0 && { unsent }),
      ...undone(engine, sessionId),
      ...around,
      ...storedModes(entry),
    };
  }
  let session: LiveSession;
  try {
    // Opened without counting usage: it is counted below, from the same read.
    session = await ensureSession(engine, sessionId, { readOnly: true });
  } catch (error) {
    log("omp", "failed to open session for history:", errorMessage(error));
    return { ...unavailable(error), ...storedModes(entry) };
  }
  session.readers += 1;
  try {
    return await replay(engine, session, subagents, sessionId);
  } finally {
    session.readers -= 1;
    if (!live) {
      keepForNextRequest(engine, session);
      if (session.reading === "first") offerToolsAhead(engine, session);
    }
  }
}

/** Whether the history that was read last may still be the whole one. */
function isAtRest(engine: Engine, sessionId: string, live: LiveSession | undefined): boolean {
  // Unsent texts of an earlier run are only given back when the conversation is really read.
  const isSettled = [...engine.turns.read(sessionId).values()].every(({ unsent }) => unsent === undefined);
  const isIdle = !live || (!live.run && live.usage.totalKnown && !engine.holds.isAdmitting(sessionId));
  return isSettled && isIdle;
}

async function replay(
  engine: Engine,
  session: LiveSession,
  subagents: SubagentManager | undefined,
  sessionId: string,
): Promise<SessionTimeline> {
  const entry = engine.registry.getEntry(sessionId);
  const idle = watchForTurns(session);
  const guard = () => assertCurrentMemory(engine, session);
  // Noted before the read: what the agent adds or takes up meanwhile may be missing in what is read.
  const stamp = entry && stampOf(entry);
  const { run } = session;
  const turns = new Map(engine.turns.read(sessionId));
  let records: unknown[];
  try {
    const whole = () => readHistory(session, { guard });
    // Who watches a subagent reads its conversation after each step.
    records = await (run && session.subagentChild ? run.followed.read(whole) : whole());
  } catch (error) {
    log("omp", "failed to load session messages:", errorMessage(error));
    guard();
    const around = surroundings(sessionId, session.cards, subagents, session.usage.last);
    return { ...unavailable(error), ...around, ...storedModes(entry) };
  }
  guard();
  const replayed = replayUsage(records, session.model, contextWindow(session));
  const usage = reconcileUsage(session, replayed, idle());
  // Read again, to include turns recorded during the read.
  const current = engine.registry.getEntry(sessionId) ?? entry;
  const { holds, registry, worker } = engine;
  const isElsewhere = registry.workedOnBesides(worker).includes(sessionId);
  const isBusy = session.run !== undefined || holds.isAdmitting(sessionId) || isElsewhere;
  const requests = records.filter(isUserMessage).length;
  const leftBehind = isBusy ? [] : takeBackLeftBehind(engine, sessionId, requests);
  const unsent = [...returnedRequests(engine, sessionId), ...leftBehind];
  const messages = [
    ...records,
    ...requestOnItsWay(engine, session, requests),
    ...messageOnItsWay(session, records.at(-1)),
  ];
  const entries = timelineEntries(engine, sessionId, messages, engine.apps.of(sessionId));
  const own = run === session.run ? run?.recordedTurn : undefined;
  const isAtWork = isElsewhere || own !== undefined;
  const waiting = isAtWork ? waitingMessages(turns, Math.max(requests, (own ?? -1) + 1)) : [];
  if (stamp && !isBusy) {
    engine.histories.keep(sessionId, stamp, { entries, ...(usage && { usage }) });
  }
  return {
    entries,
    ...(unsent.length > 0 && { unsent }),
    ...(waiting.length > 0 && { waiting }),
    ...undone(engine, sessionId),
    ...surroundings(sessionId, session.cards, subagents, usage),
    ...storedModes(current),
  };
}

/**
 * The answer when the history can't be read. On a full disk the agent ends with all kinds of errors, so that cause is
 * named first.
 */
const unavailable = (error: unknown): SessionTimeline => ({
  entries: [],
  historyUnavailable: true,
  historyProblem: writeFailure(productHarnessError(errorMessage(error))).message,
});

function undone({ turns }: Engine, sessionId: string): Pick<SessionTimeline, "undone"> {
  const found = undoneTurns(turns.read(sessionId));
  return found.length > 0 ? { undone: found } : {};
}

/**
 * The running turn's request, as long as the agent has not added it to the conversation: the events that follow
 * belong to it.
 */
function requestOnItsWay({ turns }: Engine, { id, run }: LiveSession, requests: number): JsonRecord[] {
  if (run?.recordedTurn !== requests) return [];
  const { startedAt: timestamp } = turns.read(id).get(requests) ?? {};
  return [{ role: "user", content: run.prompt, timestamp }];
}

/** What the agent has said in the message that it is writing, which it adds to the conversation as a whole. */
function messageOnItsWay({ run }: LiveSession, last: unknown): JsonRecord[] {
  if (!run || run.said.length === 0 || asRecord(last)?.role === "assistant") return [];
  return [{ role: "assistant", content: run.said, timestamp: Date.now() }];
}

/** Changes with the conversation's file, and with the model, by which its usage is measured. */
function stampOf({ raw, model }: SessionRegistryEntry): string {
  const file = transcriptOf(raw) ?? "";
  const stats = statSync(file, { throwIfNoEntry: false, bigint: true });
  // Without a file the stamp never matches.
  return [file, stats ? `${stats.mtimeNs} ${stats.size}` : randomUUID(), model, getLanguage()].join("\n");
}

const isUserMessage = (record: unknown) => asRecord(record)?.role === "user";

/** The parts of the answer that don't depend on whether the history could be read. */
function surroundings(
  sessionId: string,
  cards: CardTable | undefined,
  subagents: SubagentManager | undefined,
  usage: TokenUsage | undefined,
): Pick<SessionTimeline, "usage" | "runs" | "questions" | "permissions"> {
  const children = subagents?.pendingInteractions(sessionId);
  const questions = [...(cards?.questions.values() ?? [])].map(({ request }) => request);
  const permissions = [...(cards?.permissions.values() ?? [])].map(({ request }) => request);
  questions.push(...(children?.questions ?? []));
  permissions.push(...(children?.permissions ?? []));
  return {
    ...(usage && { usage: subagents?.withUsage(sessionId, usage) ?? usage }),
    ...(subagents && { runs: subagents.list(sessionId) }),
    ...(questions.length > 0 && { questions }),
    ...(permissions.length > 0 && { permissions }),
  };
}

/** For an idle session the history has the exact total; during a turn the last published value is closer. */
function reconcileUsage(
  session: LiveSession,
  replayed: TokenUsage | undefined,
  idle: boolean,
): TokenUsage | undefined {
  const cached = session.usage.last;
  if (!session.usage.totalKnown && !idle) {
    if (cached || !replayed) return cached;
    const { totalTokens: _untrusted, ...usage } = replayed;
    return usage;
  }
  const cachedTotal = cached?.totalTokens;
  const historyIsAhead = cachedTotal === undefined || (replayed?.totalTokens ?? 0) > cachedTotal;
  const usage = historyIsAhead ? (replayed ?? cached) : cached;
  if (idle) {
    session.usage.last = usage;
    session.usage.totalKnown = true;
    session.usage.seedSkipped = false;
  }
  return usage;
}
