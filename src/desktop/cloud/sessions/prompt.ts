import { getEntry } from "../../../host/sessions/registry-store.ts";
import { unlessAborted } from "../../../host/waiting/unless-aborted.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { sessionTitle } from "../../../shared/prompts/prompt-text.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { usualModel } from "../../completions/chosen-model.ts";
import { askAgent } from "../agent-client.ts";
import { conversationForPrompt, conversationPath, sendPrompt } from "./conversations.ts";
import { askForEnd, follow, type Sleep } from "./event-follower.ts";
import {
  type CloudSession,
  changeEntry,
  hasTurn,
  type TurnRun,
  usedWith,
  withdraw,
} from "./session-state.ts";
import { tellStopped } from "./turn-end.ts";
import { countEarlierUsage } from "./usage.ts";

export const sessionMissing = () => new Error(t("Sessão não encontrada.", "Session not found."));

/** A stop kept the prompt from the agent. Its text is stored nowhere, so the page gives it back to the person. */
export class PromptStopped extends Error {
  constructor() {
    super(t("O pedido foi interrompido.", "The request was stopped."));
  }
}

/**
 * Hands a prompt to the agent; what it does comes as events. Answers the model that it works with, or nothing when it
 * does not: the person has stopped it, or has chosen no model.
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
  const run: TurnRun = { cancelled: false, model, earlier: session.run };
  const wasBusy = session.isBusy;
  session.run = run;
  delete session.view.reportedFailure;
  session.epoch++;
  session.emit({ type: "status", status: "running" });
  try {
    if (!(await sendPrompt(session, run, { id: conversation, text, model }, sleep)))
      throw new PromptStopped();
  } catch (error) {
    const isLatest = session.run === run;
    withdraw(session, run);
    if (run.cancelled) throw new PromptStopped();
    const goesOn = session.run ? !session.run.cancelled : wasBusy;
    if (isLatest && goesOn) {
      // The agent is at work on an earlier request, unless its end was told meanwhile.
      if (run.doubt) void askForEnd(session, run.doubt);
    } else if (isLatest && session.isCurrent()) {
      session.emit({ type: "error", message: errorMessage(error) });
      session.emit({ type: "status", status: "error" });
      session.emit({ type: "done" });
    }
    throw error;
  }
  run.isHandedOver = true;
  delete run.earlier;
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

/** Finds the prompt's conversation, which may take as long as the computer takes to wake. */
async function prepare(session: CloudSession): Promise<string> {
  const preparation = new AbortController();
  const find = async () => {
    const conversation = await conversationForPrompt(session);
    await countEarlierUsage(session, true);
    if (!session.isCurrent()) throw sessionMissing();
    return conversation;
  };
  session.preparations.add(preparation);
  try {
    return await unlessAborted(find(), preparation.signal, () => new PromptStopped());
  } finally {
    session.preparations.delete(preparation);
  }
}

/** Shows the turn as ended at once; the end that the agent announces later changes nothing. */
export async function stop(session: CloudSession): Promise<void> {
  const preparations = [...session.preparations];
  for (const preparation of preparations) preparation.abort();
  if (!hasTurn(session)) {
    if (preparations.length > 0) tellStopped(session);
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
  // The turn is over for the person, whether the agent hears of it or not.
  await askAgent(id, path, { method: "POST", body: {} }).catch(() => undefined);
}
