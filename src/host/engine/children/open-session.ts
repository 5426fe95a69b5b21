import { existsSync, realpathSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import { asString } from "../../../shared/text/json-values.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { InactiveTurnError } from "../../environment/harness-errors.ts";
import type { SubagentChildPolicy } from "../../harness/agent-harness.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { MemoryGuard } from "../memory/project-memory-guard.ts";
import { projectMemoryOwnershipMessage, sessionNotFound, unsafeFreshSessionIdentity } from "../messages.ts";
import type { ChildRecord } from "../state/child-registry.ts";
import { type LiveSession, newLiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionAuthority } from "../state/session-authority.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { TurnControl } from "../state/turn-control.ts";
import { SESSION_FILE_KEY, storedMode, storedPermissionMode } from "../turn-records.ts";
import { identifyChild, selectPreparedModel } from "./child-identity.ts";
import type { SpawnedChild, SpawnRequest } from "./spawn-child.ts";

export interface SessionWishes {
  /** Only given while no turn runs: a child with another mode is replaced. */
  mode?: AgentMode;
  permissionMode?: PermissionMode;
  /** The session is only read for another one: what it used so far isn't counted. */
  readOnly?: boolean;
  /** Continues a subagent's conversation under its policy. */
  continuation?: { policy: SubagentChildPolicy; model: string };
}

export interface SessionOpenerNeeds {
  authority: SessionAuthority;
  table: SessionTable;
  registry: Pick<RegistryAccess, "getEntry" | "saveRegistry">;
  memory: Pick<MemoryGuard, "isAccessible" | "assertCurrent" | "invalidate">;
  control: TurnControl;
  spawn(request: SpawnRequest): Promise<SpawnedChild>;
  seedUsage(session: LiveSession): Promise<void>;
}

interface Opening {
  readonly session: Promise<LiveSession>;
  readonly abort: AbortController;
}

/** Gives stored sessions a child when something needs one, once for all who ask at the same time. */
export class SessionOpener {
  readonly #needs: SessionOpenerNeeds;
  readonly #openings = new Map<string, Opening>();
  /** New sessions that are being made, by their draft. */
  readonly #drafts = new Map<string, AbortController>();
  /** Ids that a new child reported, until its session is published. */
  readonly #claimed = new Set<string>();

  constructor(needs: SessionOpenerNeeds) {
    this.#needs = needs;
  }

  /** The live session of the id, with the wished modes. */
  async ensure(id: string, wishes: SessionWishes = {}): Promise<LiveSession> {
    const { authority, table, control } = this.#needs;
    const permit = authority.permit(id);
    for (;;) {
      permit.checkOpen();
      this.#checkMemory(id);
      const live = table.running(id);
      if (live && meets(live, wishes)) return live;
      if (live) {
        table.remove(live);
        control.stopChild(live.child);
      }
      const retirement = authority.retirement(id);
      if (retirement) {
        // Two children on one conversation would each miss what the other writes.
        await retirement;
        continue;
      }
      const opening = this.#openings.get(id) ?? this.#open(id, wishes);
      // Whatever a close makes of the opening, its callers learn of the close.
      const session = await opening.session.finally(permit.checkOpen);
      if (meets(session, wishes)) return session;
      // Somebody with other wishes had asked first.
    }
  }

  /** What stops the making of a new session until `done` is called; the reason tells that it was cancelled. */
  newDraft(draftId: string): { startup: AbortController; done(): void } {
    const startup = new AbortController();
    this.#drafts.set(draftId, startup);
    const done = () => {
      if (this.#drafts.get(draftId) === startup) this.#drafts.delete(draftId);
    };
    return { startup, done };
  }

  /** Stops an opening in progress, or the start of a draft; answers when an opening has settled. */
  abort(id: string): Promise<unknown> {
    this.#drafts.get(id)?.abort(new InactiveTurnError());
    const opening = this.#openings.get(id);
    opening?.abort.abort();
    return opening?.session.catch(() => undefined) ?? Promise.resolve();
  }

  /** Reserves the id that a new child reported; throws when anything here may still go by it. */
  claimIdentity(id: string): void {
    const { authority, table, registry } = this.#needs;
    authority.ensureRunning();
    const isFree =
      authority.isUnused(id) &&
      !this.#openings.has(id) &&
      !this.#claimed.has(id) &&
      !table.knows(id) &&
      !registry.getEntry(id);
    if (!isFree) throw new Error(unsafeFreshSessionIdentity());
    this.#claimed.add(id);
  }

  releaseIdentity(id: string): void {
    this.#claimed.delete(id);
  }

  /** Refuses a session of another account or project, and drops a child that another memory applies to by now. */
  #checkMemory(id: string): void {
    const { table, registry, memory } = this.#needs;
    const isForeign = () => {
      const entry = registry.getEntry(id);
      return entry !== undefined && !memory.isAccessible(entry);
    };
    if (isForeign()) {
      const live = table.current(id);
      if (live) memory.invalidate(live);
      throw new Error(projectMemoryOwnershipMessage());
    }
    const running = table.running(id);
    if (!running) return;
    const hadTurn = running.run !== undefined;
    try {
      memory.assertCurrent(running);
    } catch (error) {
      if (hadTurn || isForeign()) throw error;
    }
  }

  #open(id: string, wishes: SessionWishes): Opening {
    const abort = new AbortController();
    const session = openSession(this.#needs, id, wishes, abort).finally(() => {
      if (this.#openings.get(id) === opening) this.#openings.delete(id);
    });
    const opening = { session, abort };
    this.#openings.set(id, opening);
    // Whoever asked may have given up.
    session.catch(() => undefined);
    return opening;
  }
}

function meets(session: LiveSession, { mode, permissionMode }: SessionWishes): boolean {
  return (
    (mode === undefined || mode === session.mode) &&
    (permissionMode === undefined || permissionMode === session.permissionMode)
  );
}

async function openSession(
  needs: SessionOpenerNeeds,
  id: string,
  wishes: SessionWishes,
  startup: AbortController,
): Promise<LiveSession> {
  const { authority, table, registry, memory, control } = needs;
  const dead = table.current(id);
  if (dead) table.remove(dead);
  const entry = registry.getEntry(id);
  if (!entry) throw new Error(sessionNotFound());
  const mode = wishes.mode ?? storedMode(entry) ?? "build";
  const permissionMode = wishes.permissionMode ?? storedPermissionMode(entry);
  const sessionFile = asString(entry.raw?.[SESSION_FILE_KEY]) ?? undefined;
  const { continuation } = wishes;
  if (continuation && !(sessionFile && existsSync(sessionFile))) throw new Error(savedConversationMissing());

  const { record, restored } = await needs.spawn({
    cwd: entry.cwd,
    model: continuation?.model ?? entry.model,
    mode,
    permissionMode,
    sessionId: id,
    ...(sessionFile && { sessionFile }),
    startup,
    policy: continuation?.policy,
    readOnly: wishes.readOnly === true,
  });
  const { child, prepared } = record;
  const ensureWanted = () => {
    authority.ensureRunning();
    if (startup.signal.aborted) throw new InactiveTurnError();
  };
  try {
    await selectPreparedModel(child, prepared);
    ensureWanted();
    if (continuation) await checkSameConversation(child, id, sessionFile);
    else if (!restored) await recordConversation(registry, child, id);
    ensureWanted();
    const rival = table.running(id);
    if (rival) return replaceBy(rival, control, child);
    const session = newLiveSession({
      id,
      cwd: entry.cwd,
      model: prepared.modelId,
      child,
      mode,
      permissionMode,
      generation: table.nextGeneration(),
      grants: table.grants(id),
      projectMemory: record.memory,
      prepared,
      subagentChild: continuation?.policy,
      totalKnown: false,
      seedSkipped: wishes.readOnly === true,
    });
    if (!wishes.readOnly) await needs.seedUsage(session);
    memory.assertCurrent(session);
    ensureWanted();
    const lateRival = table.running(id);
    if (lateRival) return replaceBy(lateRival, control, child);
    // The steps above get over a child that dies; this one fails with the reason of its exit.
    if (!child.alive) await child.request("get_state");
    publishSession(table, record, session);
    return session;
  } catch (error) {
    control.stopChild(child);
    throw error;
  }
}

/** From here on the child's frames belong to the session; those that came so far are handled first. */
export function publishSession(table: SessionTable, record: ChildRecord, session: LiveSession): void {
  table.publish(session);
  // A child without any model can hand out its conversation and no more.
  const canRun = record.prepared.modelSelections.length > 0;
  if (record.isOutdated() || !canRun) table.markStale(session.id);
  else table.takeStale(session.id);
  const { link } = record;
  record.link = undefined;
  link?.(session);
}

function replaceBy(rival: LiveSession, control: TurnControl, child: HarnessChild): LiveSession {
  control.stopChild(child);
  return rival;
}

/** The child writes to a file of its own, which the next opening has to find. */
async function recordConversation(
  registry: SessionOpenerNeeds["registry"],
  child: HarnessChild,
  id: string,
): Promise<void> {
  const { file } = await identifyChild(child);
  const entry = registry.getEntry(id);
  if (!entry || file === "") return;
  registry.saveRegistry({ [id]: { ...entry, raw: { ...entry.raw, [SESSION_FILE_KEY]: file } } });
}

async function checkSameConversation(
  child: HarnessChild,
  id: string,
  sessionFile: string | undefined,
): Promise<void> {
  const identity = await identifyChild(child);
  const same =
    identity.id === id &&
    sessionFile !== undefined &&
    realPath(identity.file) !== undefined &&
    realPath(identity.file) === realPath(sessionFile);
  if (!same) {
    throw new Error(
      t(
        "O runtime restaurou uma conversa diferente para o subagente.",
        "The runtime restored a different child conversation.",
      ),
    );
  }
}

function realPath(path: string): string | undefined {
  try {
    return path === "" ? undefined : realpathSync(path);
  } catch {
    return undefined;
  }
}

const savedConversationMissing = () =>
  t("A conversa salva do subagente não foi encontrada.", "The saved child conversation is missing.");
