import { getEntry } from "../../../host/sessions/registry-store.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { sessionTitle } from "../../../shared/prompts/prompt-text.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { usualModel } from "../../completions/chosen-model.ts";
import { askAgent } from "../agent-client.ts";
import { conversationForPrompt, conversationPath, sendPrompt } from "./conversations.ts";
import { askForEnd, follow, type Sleep } from "./event-follower.ts";
import { type CloudSession, changeEntry, hasTurn, type TurnRun, usedWith } from "./session-state.ts";
import { tellStopped } from "./turn-end.ts";
import { countEarlierUsage } from "./usage.ts";

export const sessionMissing = () => new Error(t("Sessão não encontrada.", "Session not found."));

/**
 * Hands a prompt to the agent; what it does comes as events. Answers the model that it works with, or nothing when the
 * prompt was not handed over: the person stopped it, or has chosen no model.
 */
export async function prompt(
  session: CloudSession,
  text: string,
  chosen: string | undefined,
  sleep: Sleep,
): Promise<string | undefined> {
  follow(session, sleep);
  changeEntry(session.id, ({ title }) => ({
    ...usedWith(chosen),
    ...(title === sessionTitle("") && { title: sessionTitle(text) }),
  }));
  const model = (getEntry(session.id)?.model ?? usualModel()).trim();
  if (!model) {
    const message = t(
      "Escolha um modelo antes de enviar uma mensagem.",
      "Choose a model before sending a message.",
    );
    session.emit({ type: "error", message });
    session.emit({ type: "status", status: "error" });
    return undefined;
  }
  const conversation = await prepare(session);
  if (!conversation) return undefined;
  const run: TurnRun = { cancelled: false, model };
  session.run = run;
  delete session.view.reportedFailure;
  session.epoch++;
  session.emit({ type: "status", status: "running" });
  const body = { parts: [{ type: "text", text }], model };
  try {
    if (!(await sendPrompt(session, run, conversation, body))) return undefined;
  } catch (error) {
    const isOurs = session.run === run;
    if (isOurs) delete session.run;
    if (run.cancelled) return undefined;
    if (isOurs && session.isCurrent()) {
      session.emit({ type: "error", message: errorMessage(error) });
      session.emit({ type: "status", status: "error" });
      session.emit({ type: "done" });
    }
    throw error;
  }
  run.isHandedOver = true;
  session.isConfirmed = true;
  if (run.cancelled) {
    // The stop may have reached the agent before the prompt did.
    await abort(session);
    return undefined;
  }
  if (run.doubt) void askForEnd(session, run.doubt);
  void countEarlierUsage(session, false);
  follow(session, sleep);
  session.listChanged();
  return model;
}

/** Finds the conversation for a prompt, which may take as long as its computer to wake; nothing after a stop. */
async function prepare(session: CloudSession): Promise<string | undefined> {
  const preparation = {};
  const isStopped = () => !session.preparations.has(preparation);
  session.preparations.add(preparation);
  try {
    const conversation = await conversationForPrompt(session);
    await countEarlierUsage(session, true);
    if (isStopped()) return undefined;
    if (!session.isCurrent()) throw sessionMissing();
    return conversation;
  } catch (error) {
    if (isStopped()) return undefined;
    throw error;
  } finally {
    session.preparations.delete(preparation);
  }
}

/** Ends the turn for the person at once; the agent's own end is heard later and tells nothing more. */
export async function stop(session: CloudSession): Promise<void> {
  const isPreparing = session.preparations.size > 0;
  session.preparations.clear();
  if (!hasTurn(session)) {
    if (isPreparing) tellStopped(session);
    return;
  }
  if (session.run) session.run.cancelled = true;
  else session.run = { cancelled: true };
  tellStopped(session);
  await abort(session);
}

async function abort({ id, conversationId }: CloudSession): Promise<void> {
  if (!conversationId) return;
  const path = conversationPath(conversationId, "/abort");
  // Whether it arrives or not, nothing more of this turn is waited for.
  await askAgent(id, path, { method: "POST", body: {} }).catch(() => undefined);
}
