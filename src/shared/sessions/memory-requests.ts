import type { Method } from "../protocol/method.ts";
import type { ProjectMemoryDefaults, ProjectMemoryState } from "./project-memory.ts";

/** The state that the page saw; a change is refused when it is out of date. */
interface MemoryChange {
  cwd: string;
  expectedScopeId: string;
  expectedRevision: number;
  expectedDefaultRevision?: number;
}

/** There is no memory without an account, or for a folder on another machine. */
type WithoutMemory = { state: null; reason: "sign-in" | "project" | "unsupported" };
type Changed = { state: ProjectMemoryState };

export interface MemoryMethods {
  "memory/list": Method<{ cwd: string }, Changed | WithoutMemory>;
  "memory/setEnabled": Method<MemoryChange & { enabled: boolean | null }, Changed>;
  /** With an id, replaces that preference. */
  "memory/save": Method<MemoryChange & { text: string; id?: string }, Changed>;
  "memory/delete": Method<MemoryChange & { id: string }, Changed>;
  "memory/clear": Method<MemoryChange, Changed>;
  "memory/defaults": Method<undefined, { state: ProjectMemoryDefaults } | WithoutMemory>;
  "memory/setDefaults": Method<
    { expectedDefaultsId: string; expectedRevision: number; enabled: boolean },
    { state: ProjectMemoryDefaults }
  >;
}
