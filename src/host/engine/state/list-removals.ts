import type { RegistryAccess } from "./registry-access.ts";

/**
 * Removes sessions from the list. The list is long, so sessions that are closed together are removed in one write.
 */
export class ListRemovals {
  readonly #registry: Pick<RegistryAccess, "saveRegistry">;
  #next: { ids: string[]; written: Promise<boolean> } | undefined;

  constructor(registry: Pick<RegistryAccess, "saveRegistry">) {
    this.#registry = registry;
  }

  /** Answers whether the change was stored. */
  remove(sessionId: string): Promise<boolean> {
    this.#next ??= this.#write([]);
    this.#next.ids.push(sessionId);
    return this.#next.written;
  }

  #write(ids: string[]) {
    const written = new Promise<boolean>((resolve) => {
      setImmediate(() => {
        this.#next = undefined;
        resolve(this.#registry.saveRegistry({}, ids));
      });
    });
    return { ids, written };
  }
}
