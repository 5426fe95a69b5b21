import type { SessionRegistryStore } from "../../sessions/registry-store.ts";

/** What the engine does with the durable list of sessions. */
export type RegistryAccess = Pick<
  SessionRegistryStore,
  | "readRegistry"
  | "getEntry"
  | "claimRegistryEntry"
  | "replaceRegistryEntry"
  | "saveRegistry"
  | "bindSessionMemoryScope"
  | "touchSession"
  | "workedOnBesides"
  | "workedOnSince"
> & {
  /** False also when the list can't be read: one bad read must not stop every session. */
  isGone(sessionId: string): boolean;
};
