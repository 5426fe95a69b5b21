import type { RemoteSessionLink } from "./remote-target.ts";
import type { SessionGoal } from "./session-goal.ts";
import type { SessionHandoff } from "./session-handoff.ts";

/** Marks a session as the child conversation of a subagent. */
export interface SubagentSessionLink {
  runId: string;
  parentSessionId: string;
  parentTurnId: string;
}

/**
 * One session's record. When it is written, `goal` and `handoff` have three states: not carried leaves the
 * stored value, carried as undefined removes it, a value replaces it. `archived` and `pinned` likewise, where
 * false removes.
 */
export interface SessionRegistryEntry {
  cwd: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  /** Absent: the local harness. */
  harness?: "vorq-cloud" | "vorq-remote";
  remote?: RemoteSessionLink;
  model?: string;
  projectMemoryScopeId?: string;
  goal?: SessionGoal | undefined;
  handoff?: SessionHandoff | undefined;
  subagent?: SubagentSessionLink;
  archived?: boolean;
  pinned?: boolean;
  /** The stored object as read, keys that other rooms own included. Shared between readers: copy before a change. */
  raw?: Readonly<Record<string, unknown>>;
}

export type SessionRegistry = ReadonlyMap<string, SessionRegistryEntry>;
