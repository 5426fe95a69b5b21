import type { JsonRecord } from "../../../../shared/text/json-values.ts";

/** After so many additions the conversation is read again, since only that keeps to the limits of a history. */
const MOST_ADDED = 200;

/**
 * A conversation that is read after each of its steps. What was read is kept, and what the agent adds to it is added
 * here too, so that it need not tell the whole conversation each time.
 */
export class FollowedConversation {
  #read: readonly unknown[] | undefined;
  #added: JsonRecord[] = [];
  /** The results since the last message. An agent may store them only when all calls of the message have ended. */
  #results: JsonRecord[] = [];
  #changes = 0;

  async read(whole: () => Promise<unknown[]>): Promise<unknown[]> {
    if (!this.#read) {
      const before = this.#changes;
      const read = await whole();
      // Whether the answer contains a message that came meanwhile is unknown.
      if (this.#changes !== before) return read;
      this.#read = read;
      // A result may stand there twice.
      this.#added = [...this.#results];
    }
    return [...this.#read, ...this.#added];
  }

  addMessage(message: JsonRecord): void {
    this.#changes += 1;
    this.#results = [];
    this.#add(message);
  }

  addResult(result: JsonRecord): void {
    this.#results.push(result);
    this.#add(result);
  }

  /** For changes other than additions. */
  forget(): void {
    this.#changes += 1;
    this.#read = undefined;
  }

  #add(record: JsonRecord): void {
    if (!this.#read) return;
    this.#added.push(record);
    if (this.#added.length > MOST_ADDED) this.#read = undefined;
  }
}
