/*
 * Builds the state of an engine and wraps it in the runner through which callers start, steer,
 * undo and close agent sessions. Most runner methods only hand the engine and their arguments to a
 * function that does the work, so the engine object is the state that they share. Timers beside it
 * keep noting which sessions are at work until the runner is disposed of. Subagents get an engine
 * of their own, built the same way from the parent's services but with fresh state, and linked to
 * it through a common family set.
 */
import { randomUUID } from "node:crypto";
import { errorMessage } from "../../shared/text/error-message.ts";
import type { KnownEntries } from "../../shared/timeline/known-entries.ts";
import { partOfTimeline } from "../../shared/timeline/timeline-part.ts";
import { log } from "../diagnostics/log.ts";
import { BUILD_TOOLS } from "../harness/child/command/tool-policy.ts";
import type { AgentSink, LocalRunner } from "../runners/session-runner.ts";
import type { SubagentRunner } from "../subagents/runs/manager-state.ts";
import { BROWSER_HOST_TOOL } from "../tools/browser.ts";
import { rejectPermission, rejectQuestion, replyPermission, replyQuestion } from "./cards/answer-cards.ts";
import { stopChild } from "./children/child-exit.ts";
import { activeSessions, refreshProviders } from "./children/retire-idle.ts";
import { branchSession, rewindSession, rewindStep } from "./control/branch.ts";
import { cancelScheduledRun, stopSession } from "./control/cancel.ts";
import { closeSession } from "./control/close.ts";
import { compactSession } from "./control/compact.ts";
import { connectorApps } from "./control/connector-apps.ts";
import { withExclusive } from "./control/exclusive.ts";
import { changedFiles } from "./control/found-checkpoint.ts";
import { planTurnRestore, restoreTurn } from "./control/restore-files.ts";
import { readTimeline } from "./history/timeline.ts";
import { ALIVE_MARKED_MS, READER_KEPT_MS, WORK_MARKED_MS, WRITING_NOTED_MS } from "./limits.ts";
import {
  followMemory,
  inheritMemory,
  isAccessible,
  memoryAccessTest,
  refreshMemory,
} from "./memory/project-memory-guard.ts";
import { keepReturned } from "./records/message-record.ts";
import { storeModes } from "./records/stored-modes.ts";
import { keepEvent, noteWriting } from "./records/told.ts";
import { ChildRegistry } from "./state/child-registry.ts";
import { emitInto } from "./state/emit.ts";
import type { Engine, EngineOptions, EngineServices } from "./state/engine.ts";
import { KeptReader } from "./state/kept-reader.ts";
import { ListRemovals } from "./state/list-removals.ts";
import { PendingWork } from "./state/pending-work.ts";
import { AppReferences } from "./state/sessions/app-references.ts";
import { Openings } from "./state/sessions/openings.ts";
import { ReadHistories } from "./state/sessions/read-histories.ts";
import { SessionAuthority } from "./state/sessions/session-authority.ts";
import { SessionHolds } from "./state/sessions/session-holds.ts";
import { SessionTable } from "./state/sessions/session-table.ts";
import type { SubagentAccess } from "./state/subagent-access.ts";
import { noDeliveries } from "./state/turns/delivery-ledger.ts";
import { resumeChild, steerChild } from "./subagents/child-conversation.ts";
import { setSessionModel } from "./turn/session-model.ts";
import { startTurn } from "./turn/start/start-turn.ts";
import { steerTurn } from "./turn/steer.ts";
import { endCutOffTurns, workBetween } from "./turn/turn-checkpoint.ts";

/** Runs agent sessions on this machine, each with a harness child of its own. */
export function createEngine(
  sink: AgentSink,
  services: EngineServices,
  options: EngineOptions = {},
): LocalRunner {
  return harnessOver(newEngine(sink, services, options));
}

/**
 * Building the runner already starts the timers and the memory follower, so each runner needs its
 * dispose. The timers are unreferenced and don't keep the process alive by themselves.
 */
function harnessOver(engine: Engine): LocalRunner {
  const stopFollowing = followMemory(engine);
  const working = setInterval(() => markWork(engine), WORK_MARKED_MS).unref();
  const alive = setInterval(() => {
    // Sessions without a run, or whose run has nothing captured yet, are passed over.
    for (const { id, run } of engine.table.all()) if (run?.captured) engine.turns.worksNow(id);
  }, ALIVE_MARKED_MS).unref();
  const writing = setInterval(() => {
    // In a child engine the list is empty, so the timer ticks without noting anything.
    for (const session of engine.childOnly ? [] : engine.table.all()) noteWriting(engine, session);
  }, WRITING_NOTED_MS).unref();
  // Done once while the runner is built, and left to the top engine; a child engine skips it.
  if (!engine.childOnly) endCutOffTurns(engine);
  return {
    start: (request) => startTurn(engine, request),
    // Without options a steer counts as "build" with "auto" permissions. The answer comes after
    // steerTurn has finished, so a failure there rejects the call and nothing is reported as
    // accepted.
    steer: async (id, prompt, { mode = "build", permissionMode = "auto", turnIndex, literal } = {}) => {
      const modes = { mode, permissionMode };
      await steerTurn(engine, id, { prompt, ...modes, shownTurn: turnIndex, literal: literal === true });
      return { accepted: true };
    },
    cancel: (id) => stopSession(engine, id),
    cancelScheduledRun: (id, turnId) => cancelScheduledRun(engine, id, turnId),
    compact: (id) => compactSession(engine, id),
    close: (id) => closeSession(engine, id),
    branch: (id, turnIndex, keepSource = false) => branchSession(engine, id, turnIndex, keepSource),
    rewindTurn: (id, turnIndex, restoreFiles, asOf) =>
      rewindSession(engine, id, turnIndex, restoreFiles, asOf),
    changedFiles: (id) => changedFiles(engine, id),
    // Preview and undo both go through rewindStep, which gets the work as a callback and so
    // decides when it runs.
    planTurnRestore: (id, turnIndex) => rewindStep(engine, id, () => planTurnRestore(engine, id, turnIndex)),
    restoreTurn: (id, turnIndex, asOf) =>
      rewindStep(engine, id, () => restoreTurn(engine, id, turnIndex, asOf)),
    replyQuestion: (id, requestId, answers) => replyQuestion(engine, id, requestId, answers),
    rejectQuestion: (id, requestId) => rejectQuestion(engine, id, requestId),
    replyPermission: (id, requestId, reply, answer) => replyPermission(engine, id, requestId, reply, answer),
    rejectPermission: (id, requestId, answer) => rejectPermission(engine, id, requestId, answer),
    setModel: (id, selector) => setSessionModel(engine, id, selector),
    setModes: async (id, modes) => storeModes(engine, id, modes),
    // Only the reading happens under the session's exclusive hold; cutting out the asked part
    // comes after it.
    timeline: async (id, part) =>
      partOfTimeline(await withExclusive(engine, id, "read", () => readTimeline(engine, id)), part),
    activeSessions: (listed) => activeSessions(engine, listed),
    // The worker id joins the process id and a random UUID, so two engines in one process still
    // count as different workers.
    workedOnElsewhere: () => engine.registry.workedOnBesides(engine.worker),
    isMemorySessionAccessible: (entry) => isAccessible(engine, entry),
    memoryAccessTest: () => memoryAccessTest(engine),
    refreshProjectMemoryConfiguration: () => refreshMemory(engine),
    refreshProviderConfiguration: () => refreshProviders(engine),
    // A session that knows its tools gets a copy of them, so the caller can't change the session's
    // own collection. Without an id, or before the names are known, the list is put together from
    // the build tools, the browser tool if there is a browser, and the connectors' tools.
    subagentTools: (id) => {
      const known = id === undefined ? undefined : engine.table.current(id)?.toolNames;
      if (known) return [...known];
      const browser = engine.browser ? [BROWSER_HOST_TOOL.name] : [];
      return [...BUILD_TOOLS, ...browser, ...(engine.connectorTools?.() ?? [])];
    },
    ...(engine.subagents && subagentViews(engine.subagents)),
    ...(engine.mcpApps && !engine.childOnly && { apps: connectorApps(engine) }),
    // Subagents go first, while their parent's state is still there. The timers stop before
    // shutDown clears the table, and the returned promise waits for snapshots still under way.
    dispose() {
      engine.subagents?.existing()?.dispose();
      stopFollowing();
      clearInterval(working);
      clearInterval(alive);
      clearInterval(writing);
      shutDown(engine);
      return engine.snapshots.allSettled();
    },
  };
}

/** Runs the conversations of the engine's subagents, with the same rules, browser and preferences. */
export function createChildEngine(engine: Engine, sink: AgentSink): SubagentRunner {
  // The named parts are withheld from subagents. The rest still holds the parent's own state, such
  // as its table, which newEngine replaces because it spreads the services first. A new state
  // field that isn't set there would end up shared between parent and child.
  const { sessionTools, mcpApps, findHooks, subagents, mentions, confirmAccount, ...shared } = engine;
  const child = newEngine(sink, shared, {
    parent: {
      memory: (parentId) => inheritMemory(engine, parentId),
      family: engine.family,
      // Looked up at each call: the work of the parent's running turn if there is one, otherwise
      // what is noted between its turns.
      work: (parentId) => engine.table.current(parentId)?.run?.work ?? workBetween(engine, parentId),
    },
  });
  return {
    ...harnessOver(child),
    steerChild: (id, message, policy, signal) => steerChild(child, id, message, policy, signal),
    resumeChild: (request) => resumeChild(child, request),
  };
}

/** What pages see of a session's subagents. */
const subagentViews = ({ existing, obtain }: SubagentAccess) => ({
  listSubagentRuns: (id: string) => obtain().list(id),
  subagentDetails: (id: string, runId: string, known?: KnownEntries) => obtain().details(id, runId, known),
  cancelSubagent: (id: string, runId: string) => obtain().cancel(id, runId),
  // Uses existing and not obtain, so with no manager there is nothing to drain and the call just
  // resolves.
  drainSubagents: async () => existing()?.drain(),
});

/**
 * Later entries win: options override services, and the fields written out here override both.
 * What extend returns is assigned last and can replace any of them.
 */
function newEngine(sink: AgentSink, services: EngineServices, options: EngineOptions): Engine {
  const table = new SessionTable();
  const deliver = emitInto(sink, table);
  const engine: Engine = {
    ...services,
    ...options,
    sink,
    // The event is kept before it is delivered, so if keeping it throws, the sink doesn't get it.
    // The engine is named inside its own initializer, which works because emit runs only after the
    // object exists.
    emit(key, event, turnId) {
      keepEvent(engine, key, event);
      deliver(key, event, turnId);
    },
    deliveries: noDeliveries,
    worker: `${process.pid}.${randomUUID()}`,
    childOnly: options.parent !== undefined,
    authority: new SessionAuthority(),
    table,
    family: options.parent?.family ?? new Set(),
    holds: new SessionHolds(),
    children: new ChildRegistry(),
    openings: new Openings(),
    keptReader: new KeptReader(READER_KEPT_MS),
    histories: new ReadHistories(),
    apps: new AppReferences(),
    parents: new Map(),
    snapshots: new PendingWork(),
    workBetween: new Map(),
    workEnded: new Map(),
    leftBehind: new Map(),
    returned: new Map(),
    removals: new ListRemovals(services.registry),
    sessionsChanged() {
      // A sink that throws is logged and goes no further, so the change that led to the report
      // still completes.
      try {
        sink.sessionsChanged();
      } catch (error) {
        log("omp", "Could not report the sessions:", errorMessage(error));
      }
    },
  };
  engine.family.add(engine);
  // Assigns onto the same object, so the engine already in the family and the one used by emit
  // also have the added fields.
  return Object.assign(engine, options.extend?.(engine));
}

function markWork({ table, registry, worker }: Engine): void {
  // Renews the mark under this engine's worker id, and only for sessions with a run; idle ones are
  // left as they are.
  for (const { id, run } of table.all()) if (run) registry.touchSession(id, worker);
}

/**
 * The order matters: what was returned is kept and startups are aborted before any child is
 * stopped, and the table is emptied only after its sessions have been dealt with.
 */
function shutDown(engine: Engine): void {
  const { parents, authority, children, table, apps } = engine;
  engine.family.delete(engine);
  engine.keptReader.release();
  keepReturned(engine);
  parents.clear();
  authority.dispose();
  children.abortStartups();
  // Stopped while their sessions are still on the table, so that running turns report how they ended.
  for (const session of table.all()) {
    session.run?.trace.close("cancelled");
    // Touched without a worker id, unlike in markWork, as this engine won't go on working on the
    // session.
    if (session.run) engine.registry.touchSession(session.id);
    stopChild(engine, session.child);
  }
  table.clear();
  // Goes through the registry as well, which covers children that no session on the table refers
  // to.
  for (const child of children.all()) stopChild(engine, child);
  authority.clear();
  apps.clear();
}
