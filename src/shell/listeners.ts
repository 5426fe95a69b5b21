import type { Remove } from "./contract.ts";

/** Listeners by event. During an event a listener may remove itself or others. */
export class Listeners<Events extends object> {
  readonly #byEvent = new Map<keyof Events, Set<(value: never) => void>>();

  on<E extends keyof Events>(event: E, listener: (value: Events[E]) => void): Remove {
    // The wrapper distinguishes two registrations of the same function.
    const entry = (value: Events[E]) => listener(value);
    const all = this.#byEvent.get(event) ?? new Set();
    this.#byEvent.set(event, all.add(entry));
    return () => all.delete(entry);
  }

  tell<E extends keyof Events>(event: E, value: Events[E]): void {
    for (const listener of [...(this.#byEvent.get(event) ?? [])]) {
      // An error in one listener must not keep the others from being called.
      try {
        (listener as (value: Events[E]) => void)(value);
      } catch (error) {
        console.error(`[shell] a listener of "${String(event)}" failed:`, error);
      }
    }
  }

  clear(): void {
    this.#byEvent.clear();
  }
}
