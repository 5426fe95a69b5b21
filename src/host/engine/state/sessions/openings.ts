import { InactiveTurnError } from "../../../runners/turn-errors.ts";
import type { LiveSession } from "./live-session.ts";

interface Draft {
  readonly startup: AbortController;
  /** The folder in which it will work; "" for a copy of its own. */
  readonly folder: string;
}

interface Opening {
  readonly session: Promise<LiveSession>;
  readonly abort: AbortController;
}

/** Sessions that are being opened, by session id, and new ones by draft id. */
export class Openings {
  readonly #openings = new Map<string, Opening>();
  readonly #drafts = new Map<string, Draft>();
  /** Ids that a new child reported, until its session is published. */
  readonly #claimed = new Set<string>();

  /** The opening in progress, or the one that `open` begins: all who ask at the same time share it. */
  join(id: string, open: (abort: AbortController) => Promise<LiveSession>): Promise<LiveSession> {
    const running = this.#openings.get(id);
    if (running) return running.session;
    const abort = new AbortController();
    const session = open(abort).finally(() => {
      if (this.#openings.get(id) === opening) this.#openings.delete(id);
    });
    const opening = { session, abort };
    this.#openings.set(id, opening);
    // All callers may have given up.
    session.catch(() => undefined);
    return session;
  }

  /**
   * Registers the start of a new session: `startup` aborts it, with a reason that tells of the cancellation, until
   * `done` is called.
   */
  newDraft(draftId: string, folder: string): { startup: AbortController; done(): void } {
    const draft = { startup: new AbortController(), folder };
    // `foldersBefore` goes by the order, also when an id is used again.
    this.#drafts.delete(draftId);
    this.#drafts.set(draftId, draft);
    const done = () => {
      if (this.#drafts.get(draftId) === draft) this.#drafts.delete(draftId);
    };
    return { startup: draft.startup, done };
  }

  /** The folders of the new sessions that began to start before this one and haven't started yet. */
  foldersBefore(startup: AbortController): string[] {
    const drafts = [...this.#drafts.values()];
    const own = drafts.findIndex((draft) => draft.startup === startup);
    return drafts.slice(0, own).flatMap(({ folder }) => folder || []);
  }

  /** Aborts an opening or the start of a draft. An opening's promise is answered. */
  abort(id: string): Promise<unknown> {
    this.#drafts.get(id)?.startup.abort(new InactiveTurnError());
    const opening = this.#openings.get(id);
    opening?.abort.abort();
    return opening?.session.catch(() => undefined) ?? Promise.resolve();
  }

  isFree(id: string): boolean {
    return !this.#openings.has(id) && !this.#claimed.has(id);
  }

  claim(id: string): void {
    this.#claimed.add(id);
  }

  release(id: string): void {
    this.#claimed.delete(id);
  }
}
