export type HookEvent = "TurnStart" | "TurnComplete";

/** The most hooks of one plugin, and of one workspace. */
export const MAX_LIFECYCLE_HOOKS = 16;

/** A shell command that a plugin wants to run at one moment of a turn. The order of the members is part of digests. */
export interface HookDeclaration {
  /** Where it stands: source, event and the two positions. */
  id: string;
  event: HookEvent;
  command: string;
  timeoutMs: number;
  maxOutputBytes: number;
  /** "manifest", or the file's path inside the plugin. */
  source: string;
}
