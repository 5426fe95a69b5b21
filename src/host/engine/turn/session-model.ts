import { t } from "../../../shared/language/ui-language.ts";
import { logModelFailure, selectPreparedModel } from "../children/child-identity.ts";
import { sessionNotFound } from "../messages.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, type TurnRun } from "../state/turns/turn-run.ts";

/**
 * Switches a session's child to another model, after any earlier switch. If that fails, the child is replaced later.
 */
export function selectModel(engine: Engine, session: LiveSession, selector: string): Promise<boolean> {
  session.model = selector;
  session.modelSwitch = session.modelSwitch.then(async () => {
    try {
      const { providerId, modelId } = await engine.resolveModelSelection(selector);
      const model = { providerId, providerModelId: modelId, modelId: selector };
      return await selectPreparedModel(session.child, model);
    } catch (error) {
      logModelFailure(selector, error);
      return false;
    }
  });
  return session.modelSwitch;
}

/**
 * Sets the model for the session's next model call; a blank text means the default model from the next start of a
 * child.
 */
export function setSessionModel(engine: Engine, sessionId: string, text: string): void {
  const { registry, table, holds } = engine;
  const entry = registry.getEntry(sessionId);
  if (!entry) throw new Error(sessionNotFound());
  const hold = holds.kind(sessionId);
  if (hold && hold !== "read") throw new Error(hold === "compaction" ? waitForCompaction() : waitForRewind());
  const selector = text.trim();
  const { model: previous, ...others } = entry;
  registry.saveRegistry({
    [sessionId]: { ...others, updatedAt: Date.now(), ...(selector !== "" && { model: selector }) },
  });
  const session = table.current(sessionId);
  if (session && selector !== "") void selectModel(engine, session, selector);
  // Only a new child finds out the default model, so the next request replaces this one.
  else if (session && previous) session.modelSwitch = Promise.resolve(false);
  if (session?.run) void tellIfLater(engine, session, session.run);
  engine.sessionsChanged();
}

/** A child only knows the models that there were when it started, and the person would wait for the new one. */
async function tellIfLater({ emit }: Engine, session: LiveSession, run: TurnRun): Promise<void> {
  const { modelSwitch } = session;
  if ((await modelSwitch) || session.modelSwitch !== modelSwitch || !isLive(session, run)) return;
  emit(session.id, { type: "assistant-message", text: laterModelNote(), synthetic: true }, run.turnId);
}

const laterModelNote = () =>
  t(
    "O agente só muda para o modelo escolhido no próximo pedido. Para mudar já, pare-o e envie o pedido de novo.",
    "The agent only changes to the chosen model with your next request. To change now, stop it and send the request again.",
  );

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
