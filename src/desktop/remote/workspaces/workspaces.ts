import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { storeRoot } from "../../../host/state/state-directory.ts";
import { unlessAborted } from "../../../host/waiting/unless-aborted.ts";
import { t } from "../../../shared/language/ui-language.ts";
import {
  type RemoteToolSelection,
  type RemoteWorkspace,
  targetLabel,
} from "../../../shared/remote/remote-workspace.ts";
import {
  parseRemoteRoot,
  parseRemoteTarget,
  type RemoteTarget,
  remoteCwd,
} from "../../../shared/sessions/remote-target.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { ConnectedWorkspace, RemoteConnection } from "../connection/connect.ts";
import { isSessionOf } from "../sessions/session-ids.ts";
import { prepareRemoteTools } from "../tools/provisioning.ts";
import {
  attachmentKey,
  isMissingFrom,
  readSavedWorkspaces,
  type SavedRemoteWorkspace,
  writeSavedWorkspaces,
} from "./saved-workspaces.ts";

interface RemoteWorkspacesOptions {
  connect(
    workspace: ConnectedWorkspace,
    options: { signal: AbortSignal; onProgress(text: string): void },
  ): Promise<RemoteConnection>;
  /** What a target means at this moment. */
  resolve?(target: RemoteTarget, signal: AbortSignal): Promise<RemoteTarget>;
  file?: string;
  reconnectDelays?: readonly number[];
  now?: () => number;
}

interface RemoteAttachRequest {
  requestId: string;
  target: unknown;
  root: unknown;
  provisioning?: RemoteToolSelection;
}

/** One workspace with all that belongs to it in this run. */
interface Held {
  workspace: RemoteWorkspace;
  /** The keys under which it was attached, the first one first. */
  keys: string[];
  deployment?: SavedRemoteWorkspace["deployment"];
  connection?: RemoteConnection | undefined;
  /** The sessions that work there, as far as this desktop has heard. */
  working: Set<string>;
  attempt?: Attempt | undefined;
  retryTimer?: NodeJS.Timeout | undefined;
  retries: number;
  /** It was disconnected on purpose. */
  isDetached: boolean;
}

interface Attempt {
  controller: AbortController;
  opened: Promise<RemoteConnection>;
}

const RECONNECT_DELAYS_MS = [500, 1000, 2000, 4000, 8000];
/** Long enough for a network that still has to come back. */
const ANSWER_WITHIN_MS = 10_000;
const STOPPED_WITHIN_MS = 5000;
/** After this time a loss of the connection counts as a new one, with all its tries. */
const SETTLED_AFTER_MS = 30_000;
const WORK_SAVED_AFTER_MS = 500;

/** The remote folders of this desktop, and the one connection that each of them may have. */
export class RemoteWorkspaces {
  readonly #connect: RemoteWorkspacesOptions["connect"];
  readonly #resolve: NonNullable<RemoteWorkspacesOptions["resolve"]>;
  readonly #wantedFile: string | undefined;
  readonly #delays: readonly number[];
  readonly #now: () => number;
  readonly #listeners = new Set<(workspace: RemoteWorkspace) => void>();
  readonly #attaching = new Map<string, AbortController>();
  readonly #forgotten = new Set<string>();
  #held: Map<string, Held> | undefined;
  /** Set while a change of what works waits to be written. */
  #workTimer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor({
    connect,
    resolve = async (target) => target,
    file,
    reconnectDelays = RECONNECT_DELAYS_MS,
    now = Date.now,
  }: RemoteWorkspacesOptions) {
    this.#connect = connect;
    this.#resolve = resolve;
    this.#wantedFile = file;
    this.#delays = reconnectDelays;
    this.#now = now;
  }

  list(): RemoteWorkspace[] {
    return [...this.#all().values()].map(({ workspace }) => ({ ...workspace }));
  }

  get(id: string): RemoteWorkspace | undefined {
    const held = this.#all().get(id);
    return held && { ...held.workspace };
  }

  /** The sessions that were at work on their hosts when this desktop last heard of them, even before its start. */
  working(): string[] {
    return [...this.#all().values()].flatMap(({ working }) => [...working]);
  }

  noteWork(sessionId: string, isWorking: boolean): void {
    // What ends here with this program may go on at its host.
    if (this.#isDisposed) return;
    const held = [...this.#all().values()].find(({ workspace }) => isSessionOf(workspace.id, sessionId));
    if (!held || held.working.has(sessionId) === isWorking) return;
    if (isWorking) held.working.add(sessionId);
    else held.working.delete(sessionId);
    // A host may tell of hundreds of sessions at once, or of the same one all day.
    this.#workTimer ??= setTimeout(() => this.#saveWork(), WORK_SAVED_AFTER_MS).unref();
  }

  #saveWork(): void {
    clearTimeout(this.#workTimer);
    this.#workTimer = undefined;
    try {
      this.#save();
    } catch (error) {
      // Only the next start needs it.
      console.error("[remote] what works there was not written down:", error);
    }
  }

  /** Whether the workspace was removed, here and in the file. */
  isForgotten(id: string): boolean {
    return !this.#all().has(id) && isMissingFrom(this.#file(), id);
  }

  subscribeStatus(listener: (workspace: RemoteWorkspace) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Connects to a folder and brings it what was selected. The same target and folder are the same workspace. */
  async attach({ requestId, target, root, provisioning }: RemoteAttachRequest): Promise<RemoteWorkspace> {
    this.#assertAlive();
    if (requestId === "" || requestId.length > 256 || this.#attaching.has(requestId)) {
      throw new Error("Invalid or duplicate remote attachment request.");
    }
    const wanted = { target: parseRemoteTarget(target), root: parseRemoteRoot(root) };
    const controller = new AbortController();
    const { signal } = controller;
    this.#attaching.set(requestId, controller);
    try {
      // The connection fails for the same reason, and tells it.
      const present = await this.#resolve(wanted.target, signal).catch(() => undefined);
      const { workspace } = this.#hold(wanted, present);
      const connection = await this.connection(workspace.id, signal);
      if (provisioning) {
        const payload = await prepareRemoteTools(provisioning);
        if (signal.aborted) throw cancelled();
        await connection.request("remote/provision", { payload }, signal);
      }
      if (signal.aborted) throw cancelled();
      return this.get(workspace.id) ?? workspace;
    } finally {
      if (this.#attaching.get(requestId) === controller) this.#attaching.delete(requestId);
    }
  }

  cancelAttach(requestId: string): void {
    this.#attaching.get(requestId)?.abort();
  }

  /** The open connection; created if there is none. Simultaneous callers share the attempt. */
  async connection(id: string, signal?: AbortSignal): Promise<RemoteConnection> {
    this.#assertAlive();
    if (signal?.aborted) throw cancelled();
    const held = this.#all().get(id);
    if (!held) throw notFound();
    if (held.connection) return held.connection;
    // A caller can give up waiting, but only the one that began the attempt can end it.
    if (held.attempt) return unlessAborted(held.attempt.opened, signal, cancelled);

    held.isDetached = false;
    this.#stopRetrying(held);
    const controller = new AbortController();
    const abort = () => controller.abort();
    signal?.addEventListener("abort", abort, { once: true });
    const attempt: Attempt = {
      controller,
      // In a later tick, when `held.attempt` is set.
      opened: Promise.resolve().then(() => this.#open(held, attempt)),
    };
    held.attempt = attempt;
    this.#update(held, { status: "connecting" });
    try {
      return await attempt.opened;
    } finally {
      signal?.removeEventListener("abort", abort);
    }
  }

  /** Whether a lost connection is made again. */
  isHeld(id: string): boolean {
    return !this.#isDisposed && this.#all().get(id)?.isDetached === false;
  }

  /** Until something is asked there. `problem`: why, if the person has not wished it. */
  disconnect(id: string, problem?: string): void {
    const held = this.#all().get(id);
    if (held) this.#detach(held, problem);
  }

  async reconnect(id: string): Promise<RemoteWorkspace | undefined> {
    this.disconnect(id);
    await this.connection(id);
    return this.get(id);
  }

  /**
   * Removes the workspace. Its sessions can't go on, since the same folder gets another identity when it is attached
   * again; so their agents are stopped first, if the host is connected.
   */
  async forget(id: string): Promise<void> {
    const held = this.#all().get(id);
    if (held?.connection) await this.awaited(held.connection.request("remote/retire", { endsWork: true }));
    this.#all().delete(id);
    this.#forgotten.add(id);
    if (held) this.#detach(held);
    this.#save();
  }

  /** Passes on the answer to a stop, for which the person waits: if it does not come, the connection is checked. */
  awaited<Answer>(answer: Promise<Answer>): Promise<Answer> {
    const doubt = setTimeout(() => this.checkConnections(), STOPPED_WITHIN_MS);
    return answer.finally(() => clearTimeout(doubt));
  }

  /** After the machine has slept, a dead connection looks alive for most of a minute. */
  checkConnections(): void {
    for (const { connection } of this.#held?.values() ?? []) {
      const answer = connection?.request("remote/hello", undefined, AbortSignal.timeout(ANSWER_WITHIN_MS));
      answer?.catch(() => connection?.close());
    }
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    if (this.#workTimer) this.#saveWork();
    for (const controller of this.#attaching.values()) controller.abort();
    this.#attaching.clear();
    for (const id of this.#held?.keys() ?? []) this.disconnect(id);
    this.#listeners.clear();
  }

  async #open(held: Held, attempt: Attempt): Promise<RemoteConnection> {
    const { signal } = attempt.controller;
    const isCurrent = () => held.attempt === attempt && !this.#isDisposed;
    let connection: RemoteConnection | undefined;
    try {
      const { id, target, root, serverId } = held.workspace;
      connection = await this.#connect(
        {
          ...{ id, target, root },
          ...(serverId !== undefined && { serverId }),
          ...(held.deployment && { deployment: held.deployment }),
        },
        {
          signal,
          onProgress: (progress) => {
            if (isCurrent()) this.#update(held, { status: "connecting", progress });
          },
        },
      );
      if (signal.aborted || !isCurrent()) throw cancelled();
      this.#take(held, connection);
      return connection;
    } catch (error) {
      connection?.close();
      if (isCurrent()) {
        this.#update(
          held,
          signal.aborted ? { status: "disconnected" } : { status: "error", error: errorMessage(error) },
        );
      }
      throw error;
    } finally {
      if (held.attempt === attempt) held.attempt = undefined;
    }
  }

  /** Takes over what the host says of the workspace. */
  #take(held: Held, connection: RemoteConnection): void {
    const { target, identity, deployment } = connection;
    const { serverId, runtimeVersion, root } = identity;
    const { workspace } = held;
    if (workspace.serverId !== undefined && workspace.serverId !== serverId) {
      throw new Error(
        t(
          "A identidade do servidor remoto mudou. Anexe o destino novamente após verificar o servidor.",
          "The remote server identity changed. Attach the target again after verifying the server.",
        ),
      );
    }
    held.workspace = {
      ...{ ...workspace, target, root, serverId, runtimeVersion },
      ...{ label: labelOf(target, root), connectedAt: this.#now() },
    };
    held.deployment = deployment;
    this.#save();
    held.connection = connection;
    void connection.closed.then(() => this.#lost(held, connection));
    this.#update(held, { status: "connected" });
  }

  #lost(held: Held, connection: RemoteConnection): void {
    if (held.connection !== connection) return;
    held.connection = undefined;
    const { connectedAt = 0 } = held.workspace;
    if (this.#now() - connectedAt >= SETTLED_AFTER_MS) held.retries = 0;
    const isGivenUp = this.#delays[held.retries] === undefined;
    this.#update(held, isGivenUp ? { status: "error", error: keepsBreaking() } : { status: "disconnected" });
    this.#retryLater(held);
  }

  #detach(held: Held, problem?: string): void {
    const { attempt, connection } = held;
    held.isDetached = true;
    this.#stopRetrying(held);
    held.retries = 0;
    held.attempt = undefined;
    held.connection = undefined;
    attempt?.controller.abort();
    connection?.close();
    this.#update(held, problem ? { status: "error", error: problem } : { status: "disconnected" });
  }

  #retryLater(held: Held): void {
    const delay = this.#delays[held.retries];
    if (this.#isDisposed || held.isDetached || held.retryTimer || delay === undefined) return;
    held.retries += 1;
    held.retryTimer = setTimeout(() => {
      held.retryTimer = undefined;
      if (this.#isDisposed || held.isDetached) return;
      // The workspace itself shows what went wrong.
      this.connection(held.workspace.id).catch(() => this.#retryLater(held));
    }, delay).unref();
  }

  #stopRetrying(held: Held): void {
    clearTimeout(held.retryTimer);
    held.retryTimer = undefined;
  }

  /** The workspace of this target and folder, a new one if there is none. `present`: what the target means now. */
  #hold({ target, root }: Pick<RemoteWorkspace, "target" | "root">, present = target): Held {
    const key = attachmentKey(target, root);
    const all = [...this.#all().values()];
    for (const held of all) if (held.keys.includes(key)) takeNameFromOther(held, key, present);
    const presentKey = attachmentKey(present, root);
    const isSame = ({ workspace }: Held) => attachmentKey(workspace.target, workspace.root) === presentKey;
    const known = all.find(({ keys }) => keys.includes(key)) ?? all.find(isSame);
    if (known) {
      if (!known.keys.includes(key)) known.keys.push(key);
      return known;
    }
    const held = heldWorkspace({ id: randomUUID().replaceAll("-", ""), key, target, root });
    this.#all().set(held.workspace.id, held);
    this.#save();
    return held;
  }

  #save(): void {
    const all = this.#all();
    const saved = [...all.values()].map(({ workspace, keys, deployment, working }): SavedRemoteWorkspace => {
      const { id, target, root, serverId } = workspace;
      return {
        ...{ id, key: keys[0] ?? attachmentKey(target, root), target, root },
        ...(serverId !== undefined && { serverId }),
        ...(deployment && { deployment }),
        ...(working.size > 0 && { working: [...working] }),
      };
    });
    writeSavedWorkspaces(this.#file(), saved, (id) => all.has(id) || this.#forgotten.has(id));
  }

  /** Sets the status; an error or progress that is not given is cleared. */
  #update(held: Held, change: Pick<RemoteWorkspace, "status" | "error" | "progress">): void {
    const { error: _, progress: __, ...workspace } = held.workspace;
    held.workspace = { ...workspace, ...change };
    for (const listener of this.#listeners) {
      try {
        listener({ ...held.workspace });
      } catch (failure) {
        console.error("[remote] a status was not taken:", failure);
      }
    }
  }

  #all(): Map<string, Held> {
    this.#held ??= new Map(
      readSavedWorkspaces(this.#file()).map((saved) => [saved.id, heldWorkspace(saved)] as const),
    );
    return this.#held;
  }

  #file(): string {
    return this.#wantedFile ?? join(storeRoot(), "remote-workspaces.json");
  }

  #assertAlive(): void {
    if (this.#isDisposed) throw new Error("Remote workspace manager is disposed.");
  }
}

function heldWorkspace(saved: SavedRemoteWorkspace): Held {
  const { id, key, target, root, serverId, deployment, working } = saved;
  return {
    workspace: {
      ...{ id, target, root, cwd: remoteCwd(id), label: labelOf(target, root), status: "disconnected" },
      ...(serverId !== undefined && { serverId }),
    },
    ...{ keys: [key], working: new Set(working), retries: 0, isDetached: false },
    ...(deployment && { deployment }),
  };
}

/** A container that was made anew has another identity, and its name no longer leads to the old one. */
function takeNameFromOther(held: Held, key: string, present: RemoteTarget): void {
  const { target, root, serverId } = held.workspace;
  const isContainer = target.kind === "docker" && present.kind === "docker" && present.name !== undefined;
  if (!isContainer || serverId === undefined || target.container === present.container) return;
  const { name: _, ...nameless } = target;
  held.workspace = { ...held.workspace, target: nameless, label: labelOf(nameless, root) };
  held.keys = held.keys.filter((other) => other !== key);
}

const labelOf = (target: RemoteWorkspace["target"], root: string) => `${targetLabel(target)} · ${root}`;

const cancelled = () => new DOMException(t("Conexão cancelada.", "Connection cancelled."), "AbortError");

const keepsBreaking = () =>
  t("A conexão caiu várias vezes seguidas.", "The connection was lost several times in a row.");

const notFound = () => new Error(t("Conexão remota não encontrada.", "Remote connection not found."));
