import type { ProjectMemorySnapshot } from "../../../memory/memory-store.ts";
import type { SessionPermit } from "./session-authority.ts";

/** What a parent's last turn hands to its subagents, even when the parent's child has ended. */
interface ParentMemory {
  readonly cwd: string;
  readonly snapshot: ProjectMemorySnapshot | null;
  readonly permit: SessionPermit;
}

export type ParentMemories = Map<string, ParentMemory>;
