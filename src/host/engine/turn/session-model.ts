import { t } from "../../../shared/language/ui-language.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { HarnessModelSelection } from "../../harness/child/prepared-spawn.ts";
import { logModelFailure, selectPreparedModel } from "../children/child-identity.ts";
import { sessionNotFound } from "../messages.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionHolds } from "../state/session-holds.ts";
import type { SessionTable } from "../state/session-table.ts";

export interface ModelNeeds {
  registry: Pick<RegistryAccess, "getEntry" | "saveRegistry">;
  table: SessionTable;
  holds: SessionHolds;
  selectModel(child: HarnessChild, selector: string): Promise<void>;
  sessionsChanged(): void;
}

/** Switches a running child to another model; when that fails it keeps the one it has. */
export async function selectModel(
  resolve: (selector: string) => Promise<HarnessModelSelection>,
  child: HarnessChild,
  selector: string,
): Promise<void> {
  try {
    const { providerId, modelId } = await resolve(selector);
    await selectPreparedModel(child, { providerId, providerModelId: modelId, modelId: selector });
  } catch (error) {
    logModelFailure(selector, error);
  }
}

/** The model of the session's next model call; a blank text gives it the default one at its next start. */
export function setSessionModel(needs: ModelNeeds, sessionId: string, text: string): void {
  const { registry, table, holds } = needs;
  const entry = registry.getEntry(sessionId);
  if (!entry) throw new Error(sessionNotFound());
  const hold = holds.kind(sessionId);
  if (hold && hold !== "read") throw new Error(hold === "compaction" ? waitForCompaction() : waitForRewind());
  const selector = text.trim();
  const { model: _previous, ...others } = entry;
  registry.saveRegistry({
    [sessionId]: { ...others, updatedAt: Date.now(), ...(selector !== "" && { model: selector }) },
  });
  const session = table.current(sessionId);
  if (session && selector !== "") {
    session.model = selector;
    if (session.child.alive) void needs.selectModel(session.child, selector);
  }
  needs.sessionsChanged();
}

const waitForCompaction = () =>
  t(
    "Aguarde a compactação terminar antes de trocar o modelo.",
    "Wait for the compaction to finish before changing the model.",
  );

const waitForRewind = () =>
  t(
    "Aguarde o retrocesso terminar antes de trocar o modelo.",
    "Wait for the rewind to finish before changing the model.",
  );
