export interface Attention {
  /** Some window of the application has the focus. */
  isAppActive(): boolean;
  visibleSessions(): ReadonlySet<string>;
  onUnseenChanged(count: number): void;
}

/** The sessions with something that the person has not seen yet. */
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

  /** False when the person is looking at it, or it was unseen before. */
  add(id: string): boolean {
    const isSeen = this.#attention.isAppActive() && this.#attention.visibleSessions().has(id);
    if (isSeen || this.#ids.has(id)) return false;
    this.#ids.add(id);
    this.#tell();
    return true;
  }

  /** False when there was nothing new in any of them. */
  see(ids: Iterable<string>): boolean {
    const before = this.#ids.size;
    for (const id of ids) this.#ids.delete(id);
    if (this.#ids.size === before) return false;
    this.#tell();
    return true;
  }

  /** What is on screen in a focused window has been seen. */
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
