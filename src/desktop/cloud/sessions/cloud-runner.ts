import { setTimeout as wait } from "node:timers/promises";
import type {
  AgentSink,
  AgentStartOptions,
  AgentStartResult,
  SessionRunner,
} from "../../../host/runners/session-runner.ts";
import type { SessionRegistry } from "../../../host/sessions/registry-entry.ts";
import { entryRemains, getEntry, readRegistry, saveRegistry } from "../../../host/sessions/registry-store.ts";
import { CalmNews } from "../../../host/streams/pace.ts";
import { t } from "../../../shared/language/ui-language.ts";
import type { SessionTimeline } from "../../../shared/protocol/agent-events.ts";
import { suspendSandboxSession } from "../sandbox-sessions.ts";
import { PromptInDoubt } from "./conversations.ts";
import { follow, type Sleep, stopFollowing } from "./event-follower.ts";
import { PromptStopped, prompt, sessionMissing, stop } from "./prompt.ts";
import {
  type CloudSession,
  changeEntry,
  cloudSession,
  hasTurn,
  keepAtWork,
  usedWith,
  wasAtWork,
} from "./session-state.ts";
import { readTimeline } from "./timeline.ts";
import { endTurn, noteBusy } from "./turn-end.ts";

/** Runs sessions on computers in the cloud, each with an agent of its own that keeps the conversation. */
export class CloudRunner implements SessionRunner {
  readonly #sink: AgentSink;
  readonly #sleep: Sleep;
  readonly #sessions = new Map<string, CloudSession>();
  #isDisposed = false;

  constructor(sink: AgentSink, sleep: Sleep = sleepUntil) {
    this.#sink = sink;
    this.#sleep = sleep;
    // Delayed, since the listeners for this work may not exist yet.
    setImmediate(() => this.#followWork());
  }

  async start(options: AgentStartOptions): Promise<AgentStartResult> {
    const { draftId, turnId, sessionId } = options;
    const text = written(options.prompt);
    if (!sessionId) {
      throw new Error(
        t(
          "Selecione Nuvem em uma nova sessão e tente novamente.",
          "Choose Cloud in a new session and try again.",
        ),
      );
    }
    const session = this.#session(sessionId);
    session.turnId = turnId;
    session.told.beginAnew();
    if (draftId !== sessionId) {
      this.#sink.adopted(draftId, sessionId, turnId);
      this.#sink.sessionsChanged();
    }
    const model = await prompt(session, text, options.model, this.#sleep);
    return { sessionId, accepted: model !== undefined, ...(model && { model }) };
  }

  /** Adds a prompt to the conversation while a turn runs; the agent itself decides when to take it up. */
  async steer(sessionId: string, text: string): Promise<{ accepted: boolean }> {
    const session = this.#session(sessionId);
    session.told.beginAnew();
    try {
      const model = await prompt(session, written(text), undefined, this.#sleep);
      return { accepted: model !== undefined };
    } catch (error) {
      if (error instanceof PromptStopped) return { accepted: false };
      if (!(error instanceof PromptInDoubt)) throw error;
      // If no turn goes on, its end has told the person already.
      if (hasTurn(session)) session.emit({ type: "error", message: error.message });
      return { accepted: false };
    }
  }

  async cancel(sessionId: string): Promise<void> {
    const session = this.#sessions.get(sessionId);
    if (session) await stop(session);
  }

  /** Removes the session here and stops what its agent does. The service keeps the computer and its files. */
  async close(sessionId: string): Promise<void> {
    const session = this.#sessions.get(sessionId);
    const stopping = session && stop(session);
    this.#letGo(sessionId);
    const isRemoved = saveRegistry({}, [sessionId]);
    this.#sink.sessionsChanged();
    await stopping;
    if (!isRemoved) throw entryRemains();
    // A computer that can't be reached goes to sleep by itself after a while.
    await suspendSandboxSession(sessionId).catch(() => undefined);
  }

  setModel(sessionId: string, model: string): void {
    if (!getEntry(sessionId)) throw sessionMissing();
    changeEntry(sessionId, () => usedWith(model));
    this.#sink.sessionsChanged();
  }

  async timeline(sessionId: string): Promise<SessionTimeline> {
    return readTimeline(this.#session(sessionId), this.#sleep);
  }

  activeSessions(registry: SessionRegistry): Set<string> {
    // Another window may have closed some sessions.
    for (const id of this.#sessions.keys()) if (!registry.has(id)) this.#letGo(id);
    return new Set([...this.#sessions.values()].filter(hasTurn).map(({ id }) => id));
  }

  /** After a sleep a stream that is dead stays silent for minutes. */
  listenAnew(): void {
    for (const session of this.#sessions.values()) {
      if (!session.stream) continue;
      stopFollowing(session);
      follow(session, this.#sleep);
    }
  }

  branch(): Promise<never> {
    return refused(
      t(
        "Sessões na nuvem ainda não suportam voltar a um turno anterior.",
        "Cloud sessions can't rewind to an earlier turn yet.",
      ),
    );
  }

  replyQuestion(): Promise<never> {
    return refused(t("A sessão na nuvem não faz perguntas.", "The cloud session doesn't ask questions."));
  }

  rejectQuestion(): Promise<never> {
    return this.replyQuestion();
  }

  replyPermission(): Promise<never> {
    return refused(
      t(
        "A sessão na nuvem não pede permissões interativas.",
        "The cloud session doesn't request interactive permissions.",
      ),
    );
  }

  rejectPermission(): Promise<never> {
    return this.replyPermission();
  }

  dispose(): void {
    for (const session of this.#sessions.values()) keepAtWork(session);
    this.#isDisposed = true;
    for (const id of this.#sessions.keys()) this.#letGo(id);
  }

  /** Follows the agents that were at work when this program ended: the person waits to hear how it went. */
  #followWork(): void {
    if (this.#isDisposed) return;
    for (const [id, entry] of readRegistry()) {
      if (!wasAtWork(entry) || this.#sessions.has(id)) continue;
      const session = this.#session(id);
      noteBusy(session, entry.updatedAt);
      follow(session, this.#sleep);
    }
  }

  #session(id: string): CloudSession {
    if (!getEntry(id)) throw sessionMissing();
    const known = this.#sessions.get(id);
    if (known) return known;
    // An agent may begin and end turns without pause, and each would be written down.
    const changes = new CalmNews(() => {
      if (!session.isCurrent()) return;
      keepAtWork(session);
      this.#sink.sessionsChanged();
    });
    const session = cloudSession({
      id,
      isCurrent: () => !this.#isDisposed && this.#sessions.get(id) === session && getEntry(id) !== undefined,
      listChanged: () => changes.tell(),
      tell: (event, turnId) => {
        if (session.told.note(event)) return this.#sink.event(id, event, turnId);
        // The end of the turn is told too.
        session.told.beginAnew();
        stopFollowing(session);
        return endTurn(session, "error", tellsWithoutEnd());
      },
    });
    this.#sessions.set(id, session);
    return session;
  }

  #letGo(id: string): void {
    const session = this.#sessions.get(id);
    if (session) stopFollowing(session);
    this.#sessions.delete(id);
  }
}

function written(text: string): string {
  const trimmed = text.trim();
  if (trimmed === "") throw new Error(t("Mensagem vazia.", "Empty message."));
  return trimmed;
}

const tellsWithoutEnd = () =>
  t(
    "O agente na nuvem mandou mais texto do que cabe nas janelas.",
    "The agent in the cloud sent more text than the windows can hold.",
  );

const refused = (message: string) => Promise.reject(new Error(message));

const sleepUntil: Sleep = (ms, signal) => wait(ms, undefined, { signal, ref: false }).catch(() => undefined);
