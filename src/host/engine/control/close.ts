import { t } from "../../../shared/language/ui-language.ts";
import type { SessionOpener } from "../children/open-session.ts";
import type { MemoryGuard } from "../memory/project-memory-guard.ts";
import type { AppReferences } from "../state/app-references.ts";
import type { AttachmentFiles } from "../state/attachment-files.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionAuthority } from "../state/session-authority.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { SubagentAccess } from "../state/subagent-access.ts";
import type { TurnControl } from "../state/turn-control.ts";
import type { TurnCheckpoints } from "../turn/turn-checkpoint.ts";

export interface CloseNeeds {
  authority: SessionAuthority;
  table: SessionTable;
  registry: Pick<RegistryAccess, "getEntry" | "saveRegistry" | "isGone">;
  opener: Pick<SessionOpener, "abort">;
  memory: Pick<MemoryGuard, "forgetParent">;
  control: TurnControl;
  apps: AppReferences;
  subagents: SubagentAccess | undefined;
  cancel(sessionId: string): Promise<void>;
  /** Closes what a browser shows for the session. */
  releaseBrowser(sessionId: string): void;
  removeTranscript(sessionId: string): string | null;
  sweepOrphanTranscripts(where: string): unknown;
  attachments: AttachmentFiles | undefined;
  checkpoints: Pick<TurnCheckpoints, "recorded">;
  dropCheckpoints(cwd: string, sessionId: string): Promise<void>;
  sessionsChanged(): void;
}

/** Ends a session for good, with all that the host keeps of it. */
export function closeSession(needs: CloseNeeds, sessionId: string): Promise<void> {
  return needs.authority.close(sessionId, () => closeOnce(needs, sessionId));
}

async function closeOnce(needs: CloseNeeds, sessionId: string): Promise<void> {
  const { table, registry, opener, control } = needs;
  needs.memory.forgetParent(sessionId);
  const entry = registry.getEntry(sessionId);
  needs.apps.forget(sessionId);
  needs.releaseBrowser(sessionId);
  if (!entry?.subagent) await needs.subagents?.obtain().deleteParent(sessionId);
  const openingEnded = opener.abort(sessionId);
  const failures: unknown[] = [];
  await needs.cancel(sessionId).catch((error) => failures.push(error));
  await openingEnded;
  const left = table.current(sessionId);
  if (left) {
    left.run?.trace.close("cancelled");
    table.remove(left);
    control.stopChild(left.child);
  }
  table.takeStale(sessionId);

  const transcript = needs.removeTranscript(sessionId);
  needs.attachments?.remove(sessionId);
  // A snapshot that is still being taken would stay in the repository for good.
  await needs.checkpoints.recorded(sessionId);
  if (entry) await needs.dropCheckpoints(entry.cwd, sessionId);
  const removed = registry.saveRegistry({}, [sessionId]) || registry.isGone(sessionId);
  if (!removed) failures.push(new Error(entryRemains()));
  table.forgetGrants(sessionId);
  needs.sweepOrphanTranscripts(transcript ?? "");
  needs.sessionsChanged();
  if (failures.length > 0) throw failures[0];
}

const entryRemains = () =>
  t(
    "A sessão não pôde ser removida da lista. Tente novamente.",
    "The session couldn't be removed from the list. Try again.",
  );
