import { isMemoryScopeId, isRegistryId } from "./registry-entry.ts";
import type { RegistryFile } from "./registry-file.ts";
import { parseSessionGoal, type SessionGoal, type SessionGoalRun } from "./session-goal.ts";
import { parseSessionHandoff, type SessionHandoff } from "./session-handoff.ts";

/** Gets the present handoff and answers the new one: undefined removes it, false leaves it unchanged. */
type HandoffUpdate = (current: SessionHandoff | undefined) => SessionHandoff | undefined | false;

/** Changes of single fields in a session's entry. */
export function entryChanges(list: RegistryFile) {
  return {
    /** Ties a session to a project memory; this can't be changed later. */
    bindSessionMemoryScope(sessionId: string, scopeId: string): boolean {
      if (!isRegistryId(sessionId) || !isMemoryScopeId(scopeId)) return false;
      return list.changeEntry(sessionId, (entry) => {
        const bound = entry.raw && "projectMemoryScopeId" in entry.raw;
        if (bound && entry.projectMemoryScopeId !== scopeId) return null;
        return { ...entry, projectMemoryScopeId: scopeId };
      });
    },

    setSessionGoal(sessionId: string, goal?: SessionGoal): boolean {
      const parsed = parseSessionGoal(goal);
      if (goal !== undefined && !parsed) return false;
      return list.changeEntry(sessionId, (entry) => ({ ...entry, goal: parsed }));
    },

    setSessionHandoff(sessionId: string, handoff?: SessionHandoff): boolean {
      const parsed = parseSessionHandoff(handoff);
      if (handoff !== undefined && !parsed) return false;
      return list.changeEntry(sessionId, (entry) => ({ ...entry, handoff: parsed }));
    },

    /** `update` runs under the file's lock and must not write the registry itself. */
    updateSessionHandoff(sessionId: string, update: HandoffUpdate): boolean {
      return list.changeEntry(sessionId, (entry) => {
        const unreadable = entry.raw && "handoff" in entry.raw && !entry.handoff;
        if (unreadable) return null;
        const updated = update(entry.handoff);
        if (updated === false) return null;
        const handoff = parseSessionHandoff(updated);
        return updated === undefined || handoff ? { ...entry, handoff } : null;
      });
    },

    /** Archives a session or restores it; either way it is no longer pinned. */
    setSessionArchived(sessionId: string, archived: boolean): boolean {
      return list.changeEntry(sessionId, (entry) => ({ ...entry, archived, pinned: false }));
    },

    /** Pins a session, which also restores it from the archive. */
    setSessionPinned(sessionId: string, pinned: boolean): boolean {
      return list.changeEntry(sessionId, (entry) => ({
        ...entry,
        pinned,
        ...(pinned && { archived: false }),
      }));
    },

    /** Records a run of the goal's verification, unless the command has changed or a later run is recorded. */
    commitSessionGoalVerificationRun(
      sessionId: string,
      command: string,
      run: SessionGoalRun,
    ): "saved" | "changed" | "stale" | "failed" {
      let refusal: "changed" | "stale" | undefined;
      const saved = list.changeEntry(sessionId, (entry) => {
        const verification = entry.goal?.verification;
        if (verification?.command !== command) refusal = "changed";
        else if ((verification.lastRun?.ranAt ?? -1) >= run.ranAt) refusal = "stale";
        const goal = parseSessionGoal({ ...entry.goal, verification: { command, lastRun: run } });
        return refusal || !goal ? null : { ...entry, goal };
      });
      return saved ? "saved" : (refusal ?? "failed");
    },
  };
}
