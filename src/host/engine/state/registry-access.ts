import type { SessionRegistryStore } from "../../sessions/registry-store.ts";

/** The part of the stored list of sessions that the engine uses. */
export type RegistryAccess = Pick<
  SessionRegistryStore,
  | "readRegistry"
  | "getEntry"
  | "currentSessionId"
  | "claimRegistryEntry"
  | "replaceRegistryEntry"
  | "saveRegistry"
  | "bindSessionMemoryScope"
  | "touchSession"
  | "workedOnBesides"
  | "workedOnSince"
  | "leftAtWork"
> & {
  /** False also when the list can't be read, since one failed read must not stop every session. */
  isGone(sessionId: string): boolean;
};
