export interface Attention {
  /** Whether any window of the application has the focus. */
  isAppActive(): boolean;
  visibleSessions(): ReadonlySet<string>;
  onUnseenChanged(count: number): void;
}

/** The sessions with news that the person has not seen. */
export class UnseenSessions {
  readonly #attention: Attention;
  readonly #ids = new Set<string>();

  constructor(attention: Attention) {
    this.#attention = attention;
  }

  get count(): number {
    return this.#ids.size;
  }

  has(id: string): boolean {
    return this.#ids.has(id);
  }

  list(): string[] {
    return [...this.#ids];
  }

  /** Marks a session as unseen; false when the person is looking at it, or it was marked before. */
  add(id: string): boolean {
    const isSeen = this.#attention.isAppActive() && this.#attention.visibleSessions().has(id);
    if (isSeen || this.#ids.has(id)) return false;
    this.#ids.add(id);
    this.#tell();
    return true;
  }

  /** Marks sessions as seen; false when none was unseen. */
  see(ids: Iterable<string>): boolean {
    const before = this.#ids.size;
    for (const id of ids) this.#ids.delete(id);
    if (this.#ids.size === before) return false;
    this.#tell();
    return true;
  }

  /** Marks the sessions visible in a focused window as seen. */
  seeVisible(): boolean {
    if (this.#ids.size === 0 || !this.#attention.isAppActive()) return false;
    return this.see(this.#attention.visibleSessions());
  }

  rename(from: string, to: string): void {
    if (this.#ids.delete(from)) this.#ids.add(to);
  }

  #tell(): void {
    this.#attention.onUnseenChanged(this.#ids.size);
  }
}
