import { setTimeout as delay } from "node:timers/promises";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { log } from "../../diagnostics/log.ts";
import { InactiveTurnError } from "../../environment/harness-errors.ts";
import { STEER_GRACE_MS } from "../limits.ts";
import type { MemoryGuard } from "../memory/project-memory-guard.ts";
import { changedSteerPolicy, emptyMessage, lostSteering, subagentsBelongToParent } from "../messages.ts";
import type { DeliveryLedger } from "../state/delivery-ledger.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { AgentMentions } from "../state/subagent-access.ts";
import type { TurnControl } from "../state/turn-control.ts";
import { isLive, type SteeredMessage, type TurnRun } from "../state/turn-run.ts";
import { rawWithTurnMode, recordedTurnIndex } from "../turn-records.ts";
import { composePrompt, displayRecord } from "./compose-prompt.ts";
import { type PrepareHostTools, turnToolsReady } from "./dispatch-prompt.ts";

export interface SteerNeeds {
  table: SessionTable;
  memory: Pick<MemoryGuard, "assertCurrent">;
  registry: Pick<RegistryAccess, "getEntry" | "saveRegistry">;
  deliveries: DeliveryLedger;
  childOnly: boolean;
  prepareHostTools: PrepareHostTools;
  mentions: AgentMentions | undefined;
}

export interface SteerRequest {
  prompt: string;
  mode: AgentMode;
  permissionMode: PermissionMode;
  turnIndex: number | undefined;
  literal: boolean;
}

/** Sends a message into the running turn. It answers only once the turn has the message or surely gets it. */
export async function steerTurn(needs: SteerNeeds, sessionId: string, request: SteerRequest): Promise<void> {
  const { table, deliveries, memory } = needs;
  if (needs.registry.getEntry(sessionId)?.subagent) throw new Error(subagentsBelongToParent());
  const prompt = request.prompt.trim();
  if (prompt === "") throw new Error(emptyMessage());
  const session = table.current(sessionId);
  const run = session?.run;
  if (!session || !run || run.completing) throw new InactiveTurnError();
  if (session.mode !== request.mode || session.permissionMode !== request.permissionMode) {
    throw new Error(changedSteerPolicy());
  }
  const ensureLive = () => {
    if (!isLive(session, run) || run.completing) throw new InactiveTurnError();
  };

  const delivery = deliveries.trusted(prompt);
  const fromPerson = !request.literal && !delivery && !session.subagentChild && !needs.childOnly;
  let text = composePrompt(needs.registry, session, prompt, { explainReferences: fromPerson });
  if (delivery && !delivery.authorized()) throw new InactiveTurnError();
  if (fromPerson && needs.mentions?.mayBeIn(prompt)) {
    await turnToolsReady(needs.prepareHostTools, session, run);
    ensureLive();
    text += await needs.mentions.run(session, run, prompt);
  }
  ensureLive();
  if (delivery) deliveries.dispatched(delivery.deliveryId, run.turnId);
  memory.assertCurrent(session);
  await sendIntoTurn(session, run, text);
  recordSteering(needs, session, request, prompt);
}

async function sendIntoTurn(session: LiveSession, run: TurnRun, text: string): Promise<void> {
  const message: SteeredMessage = { text, consumed: false, accepted: false };
  run.steering.push(message);
  try {
    await session.child.request("steer", { message: text });
    // The child may have ended its run while the message was on its way.
    if (!message.consumed) await run.settling;
  } catch (error) {
    if (!message.consumed && isLive(session, run)) {
      run.steering = run.steering.filter((other) => other !== message);
      throw error;
    }
  }
  if (!message.consumed && !isLive(session, run)) throw new InactiveTurnError();
  message.accepted = true;
}

/**
 * The child ended its run without messages that were sent into it. Either it goes on with them by itself, or the
 * turn is over: a child that is still working says so.
 */
export function settleSteering(control: TurnControl, session: LiveSession, run: TurnRun): void {
  run.settling ??= (async () => {
    await delay(STEER_GRACE_MS, undefined, { ref: false });
    const state: JsonRecord = await session.child.request("get_state").catch(() => ({}));
    run.settling = undefined;
    if (!isLive(session, run) || state.isStreaming === true) return;
    // Who sent a message and still waits learns that nobody took it; the others were told otherwise.
    const isLost = run.steering.some(({ accepted }) => accepted);
    control.end(session, isLost ? "error" : "done", isLost ? lostSteering() : undefined);
  })();
}

function recordSteering(
  needs: SteerNeeds,
  session: LiveSession,
  { mode, turnIndex }: SteerRequest,
  prompt: string,
): void {
  const entry = needs.registry.getEntry(session.id);
  const index = recordedTurnIndex(entry, turnIndex);
  if (!entry || index === undefined) return;
  try {
    const raw = rawWithTurnMode(entry.raw, index, mode, displayRecord(needs, prompt));
    needs.registry.saveRegistry({ [session.id]: { ...entry, updatedAt: Date.now(), raw } });
  } catch (error) {
    // The child has the message: a failure now would make people send it twice.
    log("omp", "Could not record a steered message:", errorMessage(error));
  }
}
