import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import { str } from "../../shared/text/json-values.ts";

/** The windows can hold it, and several agents tell less in a whole day. */
const MOST_TOLD = 500_000_000;
/** What a step of a conversation takes beside its texts. */
const STEP = 1000;
/** An answer stands in the window as a whole, which takes so many times as much as what is folded away. */
const SHOWN = 20;

/**
 * Counts the characters that the agents of another machine tell between two requests of the person. Windows and menus
 * keep them, so whoever listens to that machine stops when it becomes too much.
 */
export class ToldElsewhere {
  #told = 0;
  /** What is told again as it grows, by its id: texts, and the length of subagents' runs. */
  readonly #growing = new Map<string, number>();

  /** The person has asked for something there. */
  beginAnew(): void {
    this.#told = 0;
    this.#growing.clear();
  }

  get isTooMuch(): boolean {
    return this.#told > MOST_TOLD;
  }

  /** False when it has become too much. */
  note(event: AgentEvent): boolean {
    this.#told += this.#sizeOf(event);
    return !this.isTooMuch;
  }

  #sizeOf(event: AgentEvent): number {
    switch (event.type) {
      case "assistant-delta":
        return this.#grow(event.partId, 0) + SHOWN * lengthOf(event.text);
      case "assistant-message":
        return STEP + SHOWN * lengthOf(event.text);
      case "reasoning-delta":
        return this.#grow(event.partId, 0) + lengthOf(event.text);
      case "subagent-run":
        return this.#grow(event.run.id, lengthOf(event.run));
      default:
        return STEP + lengthOf(event);
    }
  }

  /** How much longer it is than before. */
  #grow(id: string, length: number): number {
    const before = this.#growing.get(id) ?? -STEP - str(id).length;
    this.#growing.set(id, Math.max(before, length));
    return Math.max(0, length - before);
  }
}

/** Another machine may send anything in the place of a text. */
const lengthOf = (value: unknown) => JSON.stringify(value).length;
