import { INTERACTION_LIMITS } from "../../../shared/interactions/interaction-requests.ts";

const MAX_CARDS = INTERACTION_LIMITS.pendingRequestCount;

/** The cards of one kind that a turn raised: each is counted once and reported once. */
export class Cards {
  /** Card id to the number of questions on it. */
  readonly #asked = new Map<string, number>();
  readonly #pending = new Set<string>();
  #askedCount = 0;
  #resolvedCount = 0;
  total = 0;

  /** False when the limit is reached: the card is not counted. */
  ask(id: string, size: number): boolean {
    if (this.#askedCount >= MAX_CARDS) return false;
    this.#askedCount++;
    this.#asked.set(id, size);
    this.#pending.add(id);
    this.total += size;
    return true;
  }

  isPending(id: string): boolean {
    return this.#pending.has(id);
  }

  /** The number of questions on the card if its answer has to be reported, else undefined. */
  resolve(id: string): number | undefined {
    if (!this.#pending.delete(id) || this.#resolvedCount >= MAX_CARDS) return undefined;
    this.#resolvedCount++;
    return this.#asked.get(id);
  }
}

/** How many of the questions got an answer that is not empty. */
export function answerCount(answers: string[][], questions: number): number {
  return answers
    .slice(0, questions)
    .filter((row) =>
      row.slice(0, INTERACTION_LIMITS.optionsPerQuestion).some((answer) => answer.trim() !== ""),
    ).length;
}
