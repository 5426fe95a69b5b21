/*
 * Wires one engine together and returns the object through which the host drives its agent
 * sessions. The shared state (session table, authority, holds, children, app references) is
 * created once per engine, and the operations receive it by reference in plain objects, often
 * bound as their first argument. New sessions and follow-ups both go through `launch`, which hands
 * the prompt to `dispatchPrompt`; what a child sends back arrives at `handleFrame`. Turns are
 * ended and children stopped through `control`. The order of the declarations matters, because
 * many of these objects read constants declared above them.
 */
import type { TokenUsage } from "../../shared/models/token-usage.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import type { AgentSink, LocalHarness } from "../harness/agent-harness.ts";
import type { HarnessChild } from "../harness/child/harness-child.ts";
import { BUILD_TOOLS } from "../harness/child/tool-policy.ts";
import { BROWSER_HOST_TOOL } from "../tools/browser.ts";
import { handleUiRequest } from "./cards/child-requests.ts";
import { OpenCards } from "./cards/open-cards.ts";
import { childDied, stopChild } from "./children/child-exit.ts";
import { SessionOpener } from "./children/open-session.ts";
import { activeSessions, evictIfIdle, refreshProviders } from "./children/retire-idle.ts";
import { type SpawnRequest, spawnChild } from "./children/spawn-child.ts";
import { branchSession, rewindSession, rewindStep } from "./control/branch.ts";
import { cancelScheduledRun, cancelSession } from "./control/cancel.ts";
import { closeSession } from "./control/close.ts";
import { compactSession } from "./control/compact.ts";
import { withExclusive } from "./control/exclusive.ts";
import { planTurnRestore, restoreTurn } from "./control/restore-files.ts";
import type { EngineOptions, EngineServices, ParentEngine } from "./engine-options.ts";
import { readSessionContext } from "./history/session-context.ts";
import { readTimeline } from "./history/timeline.ts";
import { seedUsage } from "./history/usage-seed.ts";
import { hostToolPrompts } from "./host-tools/host-tool-services.ts";
import { prepareHostTools } from "./host-tools/prepare-host-tools.ts";
import { MemoryGuard } from "./memory/project-memory-guard.ts";
import { AppReferences } from "./state/app-references.ts";
import { ChildRegistry } from "./state/child-registry.ts";
import { noDeliveries } from "./state/delivery-ledger.ts";
import type { LiveSession } from "./state/live-session.ts";
import { SessionAuthority } from "./state/session-authority.ts";
import { SessionHolds } from "./state/session-holds.ts";
import { SessionTable } from "./state/session-table.ts";
import type { TurnControl } from "./state/turn-control.ts";
import { emitInto } from "./stream/emit.ts";
import { handleFrame } from "./stream/frame-handler.ts";
import { dispatchPrompt } from "./turn/dispatch-prompt.ts";
import { openTurnTrace, traceStartFailure } from "./turn/execution-trace.ts";
import { finishTurn } from "./turn/finish-turn.ts";
import { startFollowUp } from "./turn/follow-up.ts";
import { launchTurn } from "./turn/launch-turn.ts";
import { selectModel, setSessionModel } from "./turn/session-model.ts";
import { startSession } from "./turn/start-session.ts";
import { startTurn } from "./turn/start-turn.ts";
import { settleSteering, steerTurn } from "./turn/steer.ts";
import { noteWrittenPaths, TurnCheckpoints } from "./turn/turn-checkpoint.ts";

/** Agent sessions on this machine, each with a harness child of its own. */
export interface OmpHarness extends LocalHarness {
  /** What an engine for this one's subagents is made with. */
  readonly forSubagents: ParentEngine;
}

/** Builds the owners of the engine's state and hands each part of it what it uses; how it works stands there. */
export function createOmpHarness(
  sink: AgentSink,
  services: EngineServices,
  options: EngineOptions = {},
): OmpHarness {
  const { registry } = services;
  const { subagents, mentions, governor, parent, attachments, browser, schedules, whiteboard } = options;
  const deliveries = options.deliveries ?? noDeliveries;
  // An engine with a parent runs conversations of subagents only. The flag is handed to the
  // memory, spawning, host tools, dispatching, steering and compacting, so that each can tell the
  // two kinds of engine apart.
  const childOnly = parent !== undefined;
  const toolServices = { browser, schedules, whiteboard, subagents };
  const tracing = { registry, openWriter: services.openTraceWriter };

  // These five hold the state of this engine and must stay single instances. A second table or
  // child registry in one of the objects below would let operations disagree about which sessions
  // are live.
  const authority = new SessionAuthority();
  const table = new SessionTable();
  const holds = new SessionHolds();
  const children = new ChildRegistry();
  const apps = new AppReferences();

  const emit = emitInto(sink, table);
  // Reporting is a side effect of other work, such as finishing or closing. An error thrown by the
  // sink is logged here, so that it can't break off the operation that reported.
  const sessionsChanged = () => {
    try {
      sink.sessionsChanged();
    } catch (error) {
      log("omp", "Could not report the sessions:", errorMessage(error));
    }
  };
  // Uses `existing()`, so nothing is cancelled when there is nothing yet to cancel. The
  // cancellation isn't awaited; its rejection is caught here because no caller gets the promise.
  const cancelSubagents = (sessionId: string) => {
    const running = subagents?.existing()?.cancelParent(sessionId);
    running?.catch((error) => log("subagents", "Could not cancel child runs:", errorMessage(error)));
  };

  // `end` refers to `finishing`, which is declared further down and itself contains `control`. The
  // arrow function resolves this circle, as it reads the constant only when called. Nothing built
  // before `finishing` may therefore end a turn while it is being constructed: that would throw a
  // ReferenceError.
  const control: TurnControl = {
    end: (session, outcome, message) => finishTurn(finishing, session, outcome, message),
    stopChild: (child) => stopChild(children, child),
  };
  // With a parent, `inherit` is the parent engine's `memory` function, by which a subagent's
  // session can get the memory snapshot of the session that started it. Without a parent it is
  // undefined.
  const memory = new MemoryGuard({
    account: options.projectMemoryAccount,
    store: services.memoryStore,
    registry,
    table,
    authority,
    control,
    cancelSubagents,
    sessionsChanged,
    childOnly,
    inherit: parent?.memory,
  });
  const checkpoints = new TurnCheckpoints({ registry, capture: services.captureCheckpoint });
  const cards = new OpenCards({ emit, table, control, memory, governor, subagents });
  const finishing = {
    emit,
    table,
    registry,
    control,
    cards,
    checkpoints,
    deliveries,
    subagents,
    sessionsChanged,
  };

  const requests = { cards, control, governor, connectorNames: options.connectorNames ?? (() => []) };
  const frames = {
    emit,
    control,
    memory,
    apps,
    // Without subagents, or when none have been set up yet, the usage is passed through unchanged.
    withSubagentUsage: (sessionId: string, usage: TokenUsage) =>
      subagents?.existing()?.withUsage(sessionId, usage) ?? usage,
    handleUiRequest: handleUiRequest.bind(undefined, requests),
    settleSteering: settleSteering.bind(undefined, control),
    noteWrittenPaths: noteWrittenPaths.bind(undefined, parent?.filesWritten),
  };
  const spawning = {
    authority,
    children,
    memory,
    registry,
    control,
    // The body calls the imported function of the same name, not this property. It adds the state
    // that a dead child must be taken out of, so that the spawning code only has to report the
    // child and the reason.
    childDied: (child: HarnessChild, reason: string) =>
      childDied({ children, table, control }, child, reason),
    handleFrame: handleFrame.bind(undefined, frames),
    childOnly,
    mcpApps: options.mcpApps === true,
    prepareSpawn: services.prepareSpawn,
    snapshotSpawn: services.snapshotSpawn,
    writeSystemPrompt: services.writeSystemPrompt,
    discardSpawn: services.discardSpawn,
    startChild: services.startChild,
    loadInstructions: services.loadInstructions,
    hostToolPrompts: hostToolPrompts.bind(undefined, toolServices),
    restrictConnectors: options.restrictConnectors,
  };
  const spawn = (request: SpawnRequest) => spawnChild(spawning, request);
  const seed = (session: LiveSession) => seedUsage(memory, session);
  const { resolveModel } = services;
  // The one opener is shared by reading, cancelling, compacting, branching, closing and
  // follow-ups, so they all get a session's child in the same way, with the same `spawn` and the
  // same usage seed.
  const opener = new SessionOpener({
    ...{ authority, table, registry, memory, control, spawn },
    seedUsage: seed,
  });
  const chooseModel = selectModel.bind(undefined, services.resolveModelSelection);

  const retiring = { table, children, holds, control, registry, memory, cancelSubagents };
  // Reading a context or a timeline may need a child for a session that has none. Both get this
  // function so that such a child can be retired afterwards and doesn't stay running for a single
  // read.
  const evict = evictIfIdle.bind(undefined, retiring);
  const contexts = {
    ...{ authority, table, registry, opener, memory },
    extractorFor: services.contextExtractorFor,
    evictIfIdle: evict,
  };
  const offering = {
    ...{ emit, control, children, apps, cards, governor, memory, childOnly },
    services: toolServices,
    readContext: readSessionContext.bind(undefined, contexts),
  };
  const prepareTools = prepareHostTools.bind(undefined, offering);

  const dispatching = {
    emit,
    control,
    memory,
    registry,
    deliveries,
    childOnly,
    prepareHostTools: prepareTools,
    findHooks: options.findHooks,
    mentions,
  };
  const launching = {
    emit,
    checkpoints,
    deliveries,
    openTrace: openTurnTrace.bind(undefined, tracing),
    dispatch: dispatchPrompt.bind(undefined, dispatching),
  };
  const launch = launchTurn.bind(undefined, launching);
  // `adopted` is bound because it is taken off the sink and would otherwise lose its `this`.
  // `sessionsChanged` is the variant from above that logs errors, not the sink's own method.
  const creating = {
    emit,
    sink: { adopted: sink.adopted.bind(sink), sessionsChanged },
    authority,
    table,
    registry,
    opener,
    memory,
    control,
    deliveries,
    mentions,
    spawn,
    launch,
    recordRecentDir: services.recordRecentDir,
    attachments,
  };
  // Shares `launch` with `creating`, so a first turn and a later one take the same path once their
  // session is ready. `holds` is needed only here, since a new session can't be held by another
  // operation yet.
  const following = {
    authority,
    holds,
    table,
    registry,
    opener,
    deliveries,
    mentions,
    resolveModel,
    selectModel: chooseModel,
    seedUsage: seed,
    launch,
    sessionsChanged,
  };
  const starting = {
    registry,
    startSession: startSession.bind(undefined, creating),
    startFollowUp: startFollowUp.bind(undefined, following),
    traceFailure: traceStartFailure.bind(undefined, tracing),
  };
  const steering = {
    ...{ table, memory, registry, deliveries, childOnly, mentions },
    prepareHostTools: prepareTools,
  };

  // The base for operations that mustn't overlap on one session. Compacting and branching spread
  // it into their own objects, so they see the same holds as the timeline and the file restores.
  const exclusive = { holds, table, memory, control };
  const reading = {
    registry,
    table,
    opener,
    memory,
    subagents,
    apps,
    evictIfIdle: evict,
  };
  const cancelling = { authority, table, opener, cards, control, registry, subagents };
  const compacting = { ...exclusive, emit, authority, registry, opener, childOnly };
  const restoring = { registry, checkpoints };
  const branching = {
    ...exclusive,
    ...restoring,
    authority,
    children,
    opener,
    apps,
    seedUsage: seed,
    attachments,
    moveCheckpoints: services.moveCheckpoints,
    sessionsChanged,
  };
  const closing = {
    authority,
    table,
    registry,
    opener,
    memory,
    control,
    apps,
    subagents,
    cancel: cancelSession.bind(undefined, cancelling),
    // Does nothing in a host without a browser, so closing a session needs no check of its own.
    releaseBrowser: (id: string) => browser?.releaseSession(id),
    removeTranscript: services.removeTranscript,
    sweepOrphanTranscripts: services.sweepOrphanTranscripts,
    attachments,
    checkpoints,
    dropCheckpoints: services.dropCheckpoints,
    sessionsChanged,
  };

  return {
    start: (request) => startTurn(starting, request),
    // Says "accepted" only after `steerTurn` has resolved; if it fails, the rejection reaches the
    // caller instead.
    steer: async (id, prompt, mode = "build", permissionMode = "auto", turnIndex, literal = false) => {
      await steerTurn(steering, id, { prompt, mode, permissionMode, turnIndex, literal });
      return { accepted: true };
    },
    cancel: (id) => cancelSession(cancelling, id),
    cancelScheduledRun: (id, turnId) => cancelScheduledRun(cancelling, id, turnId),
    compact: (id) => compactSession(compacting, id),
    close: (id) => closeSession(closing, id),
    branch: (id, turnIndex, keepSource = false) => branchSession(branching, id, turnIndex, keepSource),
    rewindTurn: (id, turnIndex, restoreFiles) => rewindSession(branching, id, turnIndex, restoreFiles),
    // Planning also goes through `rewindStep`, like the restore itself, so the files to restore
    // aren't worked out while another exclusive operation works on the session.
    planTurnRestore: (id, turnIndex) =>
      rewindStep(exclusive, id, () => planTurnRestore(restoring, id, turnIndex)),
    restoreTurn: (id, turnIndex) => rewindStep(exclusive, id, () => restoreTurn(restoring, id, turnIndex)),
    replyQuestion: (id, requestId, answers) => cards.replyQuestion(id, requestId, answers),
    rejectQuestion: (id, requestId) => cards.rejectQuestion(id, requestId),
    replyPermission: (id, requestId, reply, answer) => cards.replyPermission(id, requestId, reply, answer),
    rejectPermission: (id, requestId, answer) => cards.rejectPermission(id, requestId, answer),
    // Gets neither the opener nor `spawn`: choosing a model for a session without a child doesn't
    // start one.
    setModel: (id, selector) =>
      setSessionModel({ registry, table, holds, selectModel: chooseModel, sessionsChanged }, id, selector),
    timeline: (id) => withExclusive(exclusive, id, "read", () => readTimeline(reading, id)),
    activeSessions: (listed) => activeSessions(retiring, listed),
    isMemorySessionAccessible: (entry) => memory.isAccessible(entry),
    memoryAccessTest: () => memory.accessTest(),
    refreshProjectMemoryConfiguration: () => memory.refresh(),
    refreshProviderConfiguration: () => refreshProviders(retiring),
    // A live session answers with the tool names it really has, even if that list is empty,
    // because `??` only replaces null and undefined. Without an id, or for a session that isn't on
    // the table, it is the build tools, plus the browser tool where the host has a browser. The
    // result is a new array, so callers can change it without touching the session's own.
    subagentTools: (id) => {
      const known = id === undefined ? undefined : table.current(id)?.toolNames;
      return [...(known ?? [...BUILD_TOOLS, ...(browser ? [BROWSER_HOST_TOOL.name] : [])])];
    },
    forSubagents: {
      memory: (parentId) => memory.inheritFrom(parentId),
      // Paths count only while the turn that started the subagent is still the running one. If the
      // subagent of turn "a" reports when the parent is already at turn "b", or has no run, the
      // paths are dropped and not charged to the wrong turn.
      filesWritten: (parentId, turnId, paths) => {
        const run = table.current(parentId)?.run;
        if (run?.turnId === turnId) for (const path of paths) run.writtenPaths.add(path);
      },
    },
    // The order matters. Subagents, memory and authority go first and pending startups are
    // aborted, so that no new work comes up behind the loops. Then running turns are ended, and
    // only after that is the shared state emptied.
    dispose: () => {
      subagents?.existing()?.dispose();
      memory.dispose();
      authority.dispose();
      children.abortStartups();
      // While their sessions are on the table, so that running turns end with what happened to them.
      for (const session of table.all()) {
        // The trace is closed before the child is stopped, so that it is recorded as cancelled and
        // not as whatever the end of the child would make of it.
        session.run?.trace.close("cancelled");
        control.stopChild(session.child);
      }
      table.clear();
      // Catches the children that no session on the table pointed to; the loop above could not
      // reach those.
      for (const child of children.all()) control.stopChild(child);
      authority.clear();
      apps.clear();
    },
  };
}
