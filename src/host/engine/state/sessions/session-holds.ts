export type HoldKind = "read" | "compaction" | "rewind";

interface Hold {
  readonly kind: HoldKind;
  readonly done: Promise<void>;
}

/** What has a session to itself: one exclusive operation at a time, and the follow-up that is being admitted. */
export class SessionHolds {
  readonly #exclusive = new Map<string, Hold>();
  readonly #admissions = new Map<string, string>();

  /** Which kind of operation holds the session now. */
  kind(id: string): HoldKind | undefined {
    return this.#exclusive.get(id)?.kind;
  }

  /** Settles when the present hold ends. */
  released(id: string): Promise<void> | undefined {
    return this.#exclusive.get(id)?.done;
  }

  /**
   * Answers the release, once the session is free. A follow-up that waited too may have started a turn by
   * then: whoever holds the session has to look again.
   */
  async acquire(id: string, kind: HoldKind): Promise<() => void> {
    for (let held = this.#exclusive.get(id); held; held = this.#exclusive.get(id)) await held.done;
    let finish = () => {};
    const hold: Hold = {
      kind,
      done: new Promise((resolve) => {
        finish = resolve;
      }),
    };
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

  /** Reserves the session for one follow-up; answers the end of the reservation. */
  admit(id: string, turnId: string): () => void {
    this.#admissions.set(id, turnId);
    return () => {
      if (this.#admissions.get(id) === turnId) this.#admissions.delete(id);
    };
  }
}
