import { type Deferred, deferred } from "../../../waiting/deferred.ts";

export type HoldKind = "read" | "compaction" | "rewind";

interface Hold {
  readonly kind: HoldKind;
  readonly done: Promise<void>;
}

/** Reservations of sessions: for one exclusive operation at a time, and for the next turn while it is prepared. */
export class SessionHolds {
  readonly #exclusive = new Map<string, Hold>();
  readonly #admissions = new Map<string, Deferred<void>>();

  /** Which kind of operation holds the session now. */
  kind(id: string): HoldKind | undefined {
    return this.#exclusive.get(id)?.kind;
  }

  /** Settles when the present hold ends. */
  released(id: string): Promise<void> | undefined {
    return this.#exclusive.get(id)?.done;
  }

  /**
   * Reserves the session once it is free; answers the function that releases it. Another waiting caller may have
   * started a turn by then, so check again.
   */
  async acquire(id: string, kind: HoldKind): Promise<() => void> {
    for (let held = this.#exclusive.get(id); held; held = this.#exclusive.get(id)) await held.done;
    const { promise: done, resolve: finish } = deferred();
    const hold: Hold = { kind, done };
    this.#exclusive.set(id, hold);
    return () => {
      if (this.#exclusive.get(id) !== hold) return;
      this.#exclusive.delete(id);
      finish();
    };
  }

  isAdmitting(id: string): boolean {
    return this.#admissions.has(id);
  }

  /** Settles when the turn that is being prepared has begun, or could not begin. */
  admitted(id: string): Promise<void> | undefined {
    return this.#admissions.get(id)?.promise;
  }

  /** Reserves the session for one turn; answers the function that ends the reservation. */
  admit(id: string): () => void {
    const ended = deferred();
    this.#admissions.set(id, ended);
    return () => {
      if (this.#admissions.get(id) === ended) this.#admissions.delete(id);
      ended.resolve();
    };
  }
}
