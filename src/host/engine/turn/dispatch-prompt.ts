/*
 * Takes a turn through its preparation, sends its prompt to the child and ends the turn when that
 * fails. The turn may end during any of the awaited steps, so `isLive` is asked again after them
 * before the run is used further. `sent` and `dispatched` on the run tell others how far it came.
 */
import { t } from "../../../shared/language/ui-language.ts";
import { cutText } from "../../../shared/text/cut-text.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { productHarnessError } from "../../harness/child/harness-names.ts";
import { RpcError } from "../../harness/child/pending-commands.ts";
import { prepareHostTools } from "../host-tools/prepare-host-tools.ts";
import { assertCurrentMemory } from "../memory/project-memory-guard.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, type TurnRun } from "../state/turns/turn-run.ts";
import { composePrompt } from "./compose-prompt.ts";
import { finishTurn } from "./finish-turn.ts";
import { duringStep, noteBegun, noteStart } from "./turn-checkpoint.ts";

/** Prepares the turn and sends its prompt. Never fails: a failure ends the turn. */
export async function dispatchPrompt(engine: Engine, session: LiveSession, run: TurnRun): Promise<void> {
  try {
    const answer = await prepareAndSend(engine, session, run);
    // The child took the message without running the agent.
    if (answer?.agentInvoked === false && session.run === run) finishTurn(engine, session, "done");
  } catch (error) {
    // A failure that arrives after the turn has ended must not end the session's next turn.
    if (isLive(session, run)) {
      finishTurn(engine, session, "error", productHarnessError(errorMessage(error)));
    }
  }
}

async function prepareAndSend(engine: Engine, session: LiveSession, run: TurnRun) {
  const { deliveries } = engine;
  const { delivery, prompt, recordedTurn } = run;
  const topLevel = !session.subagentChild && !engine.childOnly;
  assertCurrentMemory(engine, session);
  // The person may have chosen another model just before sending.
  await session.modelSwitch;
  await turnToolsReady(engine, session, run);
  await noteStart(engine, session, run);
  // Returning undefined makes `dispatchPrompt` leave the session alone, as the turn has already
  // ended.
  if (!isLive(session, run)) return undefined;
  // Asked only after the waits, since the permission may have gone meanwhile; the turn then counts
  // as cancelled, not failed.
  if (delivery && !delivery.authorized()) {
    finishTurn(engine, session, "cancelled");
    return undefined;
  }
  if (topLevel && session.mode !== "plan") await startHooks(engine, session, run);
  if (!isLive(session, run)) return undefined;

  const fromPerson = topLevel && !delivery && !run.literal;
  let message = composePrompt(engine, session, prompt, { explainReferences: fromPerson, recordedTurn });
  if (fromPerson && engine.mentions) {
    if (engine.mentions.mayBeIn(prompt)) noteBegun(engine, session, run);
    message += await engine.mentions.run(session, run, prompt);
  }
  if (!isLive(session, run)) return undefined;
  // Checked a second time because hooks and mentions may have taken a while.
  assertCurrentMemory(engine, session);

  if (delivery) deliveries.dispatched(delivery.deliveryId, run.turnId);
  run.trace.promptDispatched(message);
  run.dispatched.raise();
  // Set before the request, so that the prompt counts as sent while its answer is still awaited.
  run.sent = true;
  try {
    return await session.child.request("prompt", { message });
  } catch (error) {
    // A child that refused the prompt does not have it; one that died may have it.
    run.sent = !(error instanceof RpcError) || !session.child.alive;
    throw error;
  }
}

/** Prepares the turn's tools once for all who need them; a turn that has ended meanwhile gets none. */
export function turnToolsReady(engine: Engine, session: LiveSession, run: TurnRun): Promise<void> {
  // The promise is stored before anything is awaited, so callers at the same time share one
  // preparation. A failed one is kept too and fails for later callers.
  run.preparing ??= (async () => {
    const tools = await prepareHostTools(engine, session, run);
    if (isLive(session, run)) run.hostTools = tools;
    else tools.dispose();
  })();
  return run.preparing;
}

async function startHooks(engine: Engine, session: LiveSession, run: TurnRun): Promise<void> {
  const { findHooks, emit } = engine;
  if (!findHooks) return;
  const { hooks, diagnostics } = await findHooks(session, run);
  if (!isLive(session, run)) return;
  run.hooks = hooks;
  if (hooks) {
    noteBegun(engine, session, run);
    await duringStep(run, () => hooks.start());
  }
  // Refusals are reported even if no hooks were found, but only to a turn that is still live after
  // the start.
  if (diagnostics.length === 0 || !isLive(session, run)) return;
  const refused = t("Alguns hooks de plugins foram recusados: ", "Some plugin hooks were refused: ");
  const text = refused + cutText(diagnostics.join("\n"), 4096);
  emit(session.id, { type: "assistant-message", text, synthetic: true }, run.turnId);
}
