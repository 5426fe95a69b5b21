import { t } from "../../../shared/language/ui-language.ts";
import type { HarnessModelSelection } from "../../harness/child/prepared-spawn.ts";
import { logModelFailure, selectPreparedModel } from "../children/child-identity.ts";
import { sessionNotFound } from "../messages.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionHolds } from "../state/session-holds.ts";
import type { SessionTable } from "../state/session-table.ts";

export interface ModelNeeds {
  registry: Pick<RegistryAccess, "getEntry" | "saveRegistry">;
  table: SessionTable;
  holds: SessionHolds;
  selectModel(session: LiveSession, selector: string): Promise<void>;
  sessionsChanged(): void;
}

/** Switches a session's child to another model, after any earlier switch; when that fails it keeps the one it has. */
export function selectModel(
  resolve: (selector: string) => Promise<HarnessModelSelection>,
  session: LiveSession,
  selector: string,
): Promise<void> {
  session.model = selector;
  session.modelSwitch = session.modelSwitch.then(async () => {
    try {
      const { providerId, modelId } = await resolve(selector);
      const model = { providerId, providerModelId: modelId, modelId: selector };
      await selectPreparedModel(session.child, model);
    } catch (error) {
      logModelFailure(selector, error);
    }
  });
  return session.modelSwitch;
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
  if (session && selector !== "") void needs.selectModel(session, selector);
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
