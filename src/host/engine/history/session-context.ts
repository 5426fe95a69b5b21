/*
 * Lets the agent of a running turn read another session's conversation, as an extract made for
 * that agent's model. The read runs in one line: a guard is built, the source session is opened,
 * its history is read within bounds, and the result is built from it. The guard ties these steps
 * together, since it remembers how both sessions looked at the start and is called again around
 * each longer wait. One signal, from the time limit and the caller's abort, goes with all of it.
 * The source counts a reader until it is released.
 */
import { realpathSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { RpcError } from "../../harness/child/pending-commands.ts";
import type { ReadSessionContextInput } from "../../sessions/context/context-input.ts";
import {
  buildReadSessionContextResult,
  type ReadSessionContextResult,
} from "../../sessions/context/context-result.ts";
import { authorizeSessionContext } from "../../sessions/context/readable-session.ts";
import { transcriptOf } from "../../sessions/transcripts/transcript-file.ts";
import { timeLimit } from "../../waiting/time-limit.ts";
import { unlessAborted } from "../../waiting/unless-aborted.ts";
import { ensureSession } from "../children/open-session.ts";
import { evictIfIdle } from "../children/retire-idle.ts";
import { assertCurrentMemory, bindToMemory, isAccessible, scopeOf } from "../memory/project-memory-guard.ts";
import { busyHistory } from "../messages.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, type TurnRun } from "../state/turns/turn-run.ts";
import { readHistory } from "./read-history.ts";
import { timelineEntries } from "./timeline-entries.ts";

/**
 * Five minutes for everything together, opening, reading and extracting, since a single signal is
 * made before the first step.
 */
const MAX_READ_MS = 300_000;
const BOUNDS = { maxBytes: 1024 * 1024, maxRecords: 2000, maxPages: 20 };

/**
 * Reads another session of this host for the agent of `caller`, without resuming or changing it. All refusals read
 * the same, since the agent need not know why a session can't be read.
 */
export async function readSessionContext(
  engine: Engine,
  caller: LiveSession,
  run: TurnRun,
  wanted: ReadSessionContextInput,
  call: AbortSignal,
): Promise<ReadSessionContextResult> {
  // Resolved once, so that the guard, the opened session and the child's own state are all
  // compared with the same id.
  const input = { ...wanted, sessionId: engine.registry.currentSessionId(wanted.sessionId) };
  const signal = timeLimit(MAX_READ_MS, call);
  try {
    const guard = guardRead(engine, caller, run, input.sessionId, signal);
    // Building the guard may have bound the caller to a memory, so the sessions are compared once
    // more before a child is started for the source.
    guard();
    const source = await openSource(engine, input.sessionId, signal);
    try {
      return await readSource(engine, caller, source.session, input, signal, guard);
    } finally {
      source.release();
    }
  } catch (error) {
    // Comes first, so that a caller who gave up gets their own reason back. When only the time
    // limit has passed, `call` is not aborted and the general refusal below is thrown.
    if (call.aborted) throw call.reason;
    if (error instanceof RpcError && error.code === "session_busy") throw new Error(busyHistory());
    log("omp", "Could not read the context of a session:", errorMessage(error));
    throw new Error(contextUnavailable());
  }
}

/** Answers a check that throws as soon as a condition for the read no longer holds. */
function guardRead(
  engine: Engine,
  caller: LiveSession,
  run: TurnRun,
  sourceId: string,
  signal: AbortSignal,
): () => void {
  const { registry } = engine;
  const permit = engine.authority.permit(sourceId);
  const checkTurn = () => {
    signal.throwIfAborted();
    permit.checkOpen();
    if (!isLive(caller, run)) throw new Error("The turn is over.");
  };
  /** Identifies the two sessions and their folders; throws when one of them may not take part. */
  const surroundings = () => {
    // Looked up anew at each call, because an entry may be removed or changed while the read
    // waits.
    const [asking, source] = [registry.getEntry(caller.id), registry.getEntry(sourceId)];
    const allowed =
      asking?.cwd === caller.cwd &&
      source !== undefined &&
      isAccessible(engine, asking) &&
      isAccessible(engine, source) &&
      authorizeSessionContext(asking, source);
    if (!allowed) throw new Error("One of the sessions can't take part.");
    const places = [caller.cwd, source.cwd, transcriptOf(source.raw) ?? ""];
    // Each path counts as written and as resolved, so a link that points elsewhere during the read
    // changes the text although its path stays the same. The creation times tell apart an entry
    // that was made anew under the same id.
    return [asking.createdAt, source.createdAt, ...places, ...places.map((path) => realpathSync(path))].join(
      "\n",
    );
  };

  checkTurn();
  if (sourceId === caller.id) throw new Error("A session can't read itself.");
  // Taken before the caller is bound, so the later comparisons also cover what happens while
  // binding.
  const before = surroundings();
  bindCaller(engine, caller, sourceId);
  return () => {
    checkTurn();
    if (surroundings() !== before) throw new Error("One of the sessions has changed.");
    assertCurrentMemory(engine, caller);
  };
}

/** Preferences must not leave their account and project, so the reading session belongs to both from now on. */
function bindCaller(engine: Engine, caller: LiveSession, sourceId: string): void {
  const { registry } = engine;
  const source = registry.getEntry(sourceId);
  // A source without a memory scope, in its entry and in the raw record, leaves the caller
  // unbound.
  if (!source?.projectMemoryScopeId && !source?.raw?.projectMemoryScopeId) return;
  const scope = scopeOf(engine, caller.cwd);
  if (scope === undefined || !bindToMemory(engine, caller.id, scope)) {
    throw new Error("The session can't be bound to the project's memory.");
  }
}

/** Starts a child for a session that has none, and stops it after the read. */
async function openSource(
  engine: Engine,
  sourceId: string,
  signal: AbortSignal,
): Promise<{ session: LiveSession; release(): void }> {
  const { table } = engine;
  // Must be noted before the session is opened, because afterwards a child runs in either case and
  // `release` could not tell whether to stop it.
  const resident = table.running(sourceId) !== undefined;
  const release = (session: LiveSession) => {
    session.readers -= 1;
    if (!resident) evictIfIdle(engine, session);
  };
  // The count goes up as part of the opening itself, so a child that starts after the abort is
  // counted too and the late `release` brings it back to where it was.
  const opening = ensureSession(engine, sourceId, { readOnly: true }).then((session) => {
    session.readers += 1;
    return session;
  });
  try {
    const session = await unlessAborted(opening, signal);
    return { session, release: () => release(session) };
  } catch (error) {
    // The child may still start after the read was given up.
    opening.then(release, () => undefined);
    throw error;
  }
}

async function readSource(
  engine: Engine,
  caller: LiveSession,
  source: LiveSession,
  input: ReadSessionContextInput,
  signal: AbortSignal,
  guard: () => void,
): Promise<ReadSessionContextResult> {
  guard();
  const state = await unlessAborted(source.child.request("get_state"), signal);
  // Without this check, the messages of another conversation would be passed on under the id that
  // was asked for.
  if (state.sessionId !== input.sessionId) throw new Error("The child holds another conversation.");
  let historyTruncated = false;
  // The guard given to the read also checks the source's memory, which the outer one does only for
  // the caller.
  const records = await readHistory(source, {
    ...BOUNDS,
    signal,
    guard: () => {
      assertCurrentMemory(engine, source);
      guard();
    },
    onTruncated: () => {
      historyTruncated = true;
    },
  });
  guard();
  const { goal, handoff } = engine.registry.getEntry(input.sessionId) ?? {};
  const choice = caller.prepared.modelChoices.find(({ id }) => id === caller.model);
  const extract = engine.contextExtractorFor(caller.model, choice);
  // The entries are made without apps, so they carry neither views that are gone nor the turns'
  // additional records.
  const result = await buildReadSessionContextResult({
    input,
    entries: timelineEntries(engine, input.sessionId, records),
    goal,
    handoff,
    historyTruncated,
    // Extraction can take long, so the conditions are checked before the text is handed over and
    // again before the extract is used.
    extractor: async (request) => {
      guard();
      const extracted = await extract(request);
      guard();
      return extracted;
    },
    signal,
  });
  guard();
  return result;
}

const contextUnavailable = () =>
  t("O contexto desta tarefa local não está disponível.", "This local task context is unavailable.");
