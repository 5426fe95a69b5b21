import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { InactiveTurnError } from "../../runners/turn-errors.ts";
import { assertCurrentMemory } from "../memory/project-memory-guard.ts";
import { changedSteerPolicy, emptyMessage, subagentsBelongToParent } from "../messages.ts";
import { recordMessage } from "../records/message-record.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, type SteeredMessage, type TurnRun } from "../state/turns/turn-run.ts";
import { composePrompt } from "./compose-prompt.ts";
import { turnToolsReady } from "./dispatch-prompt.ts";

interface SteerRequest {
  prompt: string;
  mode: AgentMode;
  permissionMode: PermissionMode;
  /** The place that the page expects for the message. */
  shownTurn: number | undefined;
  literal: boolean;
}

/** Sends a message into the running turn. Settles once the turn has the message or is certain to get it. */
export async function steerTurn(engine: Engine, sessionId: string, request: SteerRequest): Promise<void> {
  const { table, deliveries } = engine;
  if (engine.registry.getEntry(sessionId)?.subagent) throw new Error(subagentsBelongToParent());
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
  const fromPerson = !request.literal && !delivery && !session.subagentChild && !engine.childOnly;
  let text = composePrompt(engine, session, prompt, { explainReferences: fromPerson });
  if (delivery && !delivery.authorized()) throw new InactiveTurnError();
  if (fromPerson && engine.mentions?.mayBeIn(prompt)) {
    await turnToolsReady(engine, session, run);
    ensureLive();
    text += await engine.mentions.run(session, run, prompt);
  }
  ensureLive();
  assertCurrentMemory(engine, session);
  // The turn's own message has to be the first in the conversation.
  await run.dispatched.reached;
  ensureLive();
  if (delivery) deliveries.dispatched(delivery.deliveryId, run.turnId);
  const message = await sendIntoTurn(session, run, text);
  recordSteering(engine, session, message, { ...request, prompt }, !delivery);
}

export async function sendIntoTurn(
  session: LiveSession,
  run: TurnRun,
  text: string,
): Promise<SteeredMessage> {
  const message: SteeredMessage = { text, consumed: false, accepted: false };
  run.steering.push(message);
  try {
    await session.child.request("steer", { message: text });
    // The child may have ended its run before the message arrived.
    if (!message.consumed) await run.settling;
  } catch (error) {
    if (!message.consumed && isLive(session, run)) {
      run.steering = run.steering.filter((other) => other !== message);
      throw error;
    }
  }
  if (!message.consumed && !isLive(session, run)) throw new InactiveTurnError();
  message.accepted = true;
  return message;
}

/**
 * Records a message that the child has or is certain to get. Failures are only logged, since the person would
 * otherwise send it twice.
 */
function recordSteering(
  engine: Engine,
  session: LiveSession,
  message: SteeredMessage,
  { prompt, mode, shownTurn }: SteerRequest & { prompt: string },
  fromPerson: boolean,
): void {
  const { turns, registry } = engine;
  // Several messages may be sent before the page has counted the first, so its number is not used.
  const known = turns.read(session.id).size > 0;
  message.recordedTurn = recordMessage(engine, session.id, {
    ...{ prompt, mode, fromPerson },
    shownTurn: known ? undefined : shownTurn,
  });
  if (message.consumed && message.recordedTurn !== undefined) turns.sent(session.id, message.recordedTurn);
  registry.touchSession(session.id, engine.worker);
}
