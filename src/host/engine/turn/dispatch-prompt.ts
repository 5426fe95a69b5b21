import { t } from "../../../shared/language/ui-language.ts";
import { cutText } from "../../../shared/text/cut-text.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { productHarnessError } from "../../harness/child/harness-names.ts";
import type { MemoryGuard } from "../memory/project-memory-guard.ts";
import type { DeliveryLedger } from "../state/delivery-ledger.ts";
import type { HostToolSet } from "../state/host-tool-set.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { AgentMentions } from "../state/subagent-access.ts";
import type { TurnControl } from "../state/turn-control.ts";
import { isLive, type TurnHooks, type TurnRun } from "../state/turn-run.ts";
import type { Emit } from "../stream/emit.ts";
import { composePrompt } from "./compose-prompt.ts";

/** Registers the turn's host tools with the child. */
export type PrepareHostTools = (session: LiveSession, run: TurnRun) => Promise<HostToolSet>;

/** The lifecycle hooks of the session's folder, and what was wrong with those that were refused. */
export type FindHooks = (
  session: LiveSession,
  run: TurnRun,
) => Promise<{ hooks: TurnHooks | undefined; diagnostics: string[] }>;

export interface DispatchNeeds {
  emit: Emit;
  control: TurnControl;
  memory: Pick<MemoryGuard, "assertCurrent">;
  registry: Pick<RegistryAccess, "getEntry">;
  deliveries: DeliveryLedger;
  childOnly: boolean;
  prepareHostTools: PrepareHostTools;
  findHooks: FindHooks | undefined;
  mentions: AgentMentions | undefined;
}

/** Prepares the turn and sends its prompt. Never fails: a failure ends the turn. */
export async function dispatchPrompt(
  needs: DispatchNeeds,
  session: LiveSession,
  run: TurnRun,
  prompt: string,
): Promise<void> {
  try {
    const answer = await prepareAndSend(needs, session, run, prompt);
    // The child took the message without running the agent.
    if (answer?.agentInvoked === false && session.run === run) needs.control.end(session, "done");
  } catch (error) {
    if (isLive(session, run)) {
      needs.control.end(session, "error", productHarnessError(errorMessage(error)));
    }
  }
}

async function prepareAndSend(needs: DispatchNeeds, session: LiveSession, run: TurnRun, prompt: string) {
  const { memory, control, deliveries } = needs;
  const { delivery } = run;
  const topLevel = !session.subagentChild && !needs.childOnly;
  memory.assertCurrent(session);
  // The person may have chosen another model just before writing.
  await session.modelSwitch;
  await turnToolsReady(needs.prepareHostTools, session, run);
  run.captured = (await run.checkpoint) ?? null;
  if (!isLive(session, run)) return undefined;
  if (delivery && !delivery.authorized()) {
    control.end(session, "cancelled");
    return undefined;
  }
  if (topLevel && session.mode !== "plan") await startHooks(needs, session, run);
  if (!isLive(session, run)) return undefined;

  const fromPerson = topLevel && !delivery && !run.literal;
  let message = composePrompt(needs.registry, session, prompt, { explainReferences: fromPerson });
  if (fromPerson && needs.mentions) message += await needs.mentions.run(session, run, prompt);
  if (!isLive(session, run)) return undefined;
  memory.assertCurrent(session);

  if (delivery) deliveries.dispatched(delivery.deliveryId, run.turnId);
  run.trace.promptDispatched(message);
  run.dispatched.raise();
  return session.child.request("prompt", { message });
}

/** One preparation for all who need the turn's tools; a turn that ended meanwhile gets none. */
export function turnToolsReady(prepare: PrepareHostTools, session: LiveSession, run: TurnRun): Promise<void> {
  run.preparing ??= (async () => {
    const tools = await prepare(session, run);
    if (isLive(session, run)) run.hostTools = tools;
    else tools.dispose();
  })();
  return run.preparing;
}

async function startHooks(
  { findHooks, emit }: DispatchNeeds,
  session: LiveSession,
  run: TurnRun,
): Promise<void> {
  if (!findHooks) return;
  const { hooks, diagnostics } = await findHooks(session, run);
  if (!isLive(session, run)) return;
  run.hooks = hooks;
  await hooks?.start();
  if (diagnostics.length === 0 || !isLive(session, run)) return;
  const refused = t("Alguns hooks de plugins foram recusados: ", "Some plugin hooks were refused: ");
  const text = refused + cutText(diagnostics.join("\n"), 4096);
  emit(session.id, { type: "assistant-message", text, synthetic: true }, run.turnId);
}
