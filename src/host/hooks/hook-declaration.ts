export type HookEvent = "TurnStart" | "TurnComplete";

/** Limit for one plugin, and for one workspace. */
export const MAX_LIFECYCLE_HOOKS = 16;

/**
 * A shell command that a plugin wants to run at a certain moment of a turn. Digests depend on the order of the
 * members.
 */
export interface HookDeclaration {
  /** Its place in the declaration: source, event and the two positions. */
  id: string;
  event: HookEvent;
  command: string;
  timeoutMs: number;
  maxOutputBytes: number;
  /** "manifest", or the file's path inside the plugin. */
  source: string;
}
