import { signal } from "@preact/signals";

/**
 * A signal for a list or map that thousands of events may add to between two frames. Its next value is only made when
 * somebody looks: copying everything for each event would take longer and longer.
 */
export class Growing<Whole, Part> {
  readonly #join: (whole: Whole, added: readonly Part[]) => Whole;
  readonly #changes = signal(0);
  #whole: Whole;
  #added: Part[] = [];
  #isOld = false;

  constructor(whole: Whole, join: (whole: Whole, added: readonly Part[]) => Whole) {
    this.#whole = whole;
    this.#join = join;
  }

  get value(): Whole {
    this.#changes.value;
    return this.peek();
  }

  set value(whole: Whole) {
    if (whole === this.peek()) return;
    this.#whole = whole;
    this.#tell();
  }

  peek(): Whole {
    if (!this.#isOld) return this.#whole;
    this.#whole = this.#join(this.#whole, this.#added);
    this.#added = [];
    this.#isOld = false;
    return this.#whole;
  }

  add(part: Part): void {
    this.#added.push(part);
    this.renew();
  }

  /** Tells that one of the parts has changed. */
  renew(): void {
    this.#isOld = true;
    this.#tell();
  }

  #tell(): void {
    this.#changes.value = this.#changes.peek() + 1;
  }
}

export type GrowingList<Item> = Growing<readonly Item[], Item>;

export const growingList = <Item>(items: readonly Item[] = []): GrowingList<Item> =>
  new Growing(items, (all, added) => [...all, ...added]);
