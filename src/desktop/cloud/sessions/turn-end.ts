import { touchSession } from "../../../host/sessions/registry-store.ts";
import { inTurns } from "../../../host/waiting/in-turns.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { asArray, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import { askAgent } from "../agent-client.ts";
import { conversationPath } from "./conversations.ts";
import { completePart, sealTexts } from "./parts.ts";
import { type CloudSession, hasTurn, noteAuthor } from "./session-state.ts";
import { announceUsage } from "./usage.ts";

/** How many of the latest messages are read again when a turn ends. */
const REREAD_MESSAGES = 128;

/** Notes that the agent works, possibly for another client, and possibly `since` long ago. */
export function noteBusy(session: CloudSession, since?: number): void {
  delete session.view.reportedFailure;
  if (session.run) session.run.isUnderWay = true;
  if (session.isBusy) return;
  session.isBusy = true;
  session.epoch++;
  // A stopped turn may only begin now. The person was told that it has ended, and its end is not told again.
  if (!session.run?.cancelled) {
    session.emit({ type: "status", status: "running", ...(since !== undefined && { since }) });
  }
  session.listChanged();
}

/** Ends the turn, once: a second end finds none. */
export function endTurn(session: CloudSession, status: "done" | "error" = "done", message?: string): void {
  const { run } = session;
  const had = hasTurn(session);
  if (had) session.epoch++;
  delete session.run;
  session.isBusy = false;
  if (run?.cancelled) {
    // The stop has already told the person of the end, but the agent may have written on until now.
    sealTexts(session);
    session.listChanged();
  } else if (had) {
    const finishing = finishTurn(session, status, message, run?.model).finally(() => {
      if (session.finishing === finishing) delete session.finishing;
    });
    session.finishing = finishing;
  } else if (message) session.emit({ type: "error", message });
}

/** A failure is told once, although the service repeats it until the next turn. */
export function endFailedTurn(session: CloudSession, failure: unknown): void {
  if (isToldAlready(session, failure)) endTurn(session);
  else endTurn(session, "error", describeCloudFailure(failure));
}

/** Whether the person has read of this failure; from now on they have. */
export function isToldAlready({ view }: CloudSession, failure: unknown): boolean {
  const { reason, message } = failureData(failure);
  const key = `${reason}:${message}`;
  if (view.reportedFailure === key) return true;
  view.reportedFailure = key;
  return false;
}

function failureData(failure: unknown) {
  const data = asRecord(asRecord(failure)?.data);
  return { reason: str(data?.reason), message: str(data?.message) };
}

export function describeCloudFailure(failure: unknown): string {
  const { reason, message } = failureData(failure);
  const said = message || reason;
  return said
    ? t(`O agente na nuvem parou: ${said}`, `The agent in the cloud stopped: ${said}`)
    : t("O agente na nuvem parou sem dizer por quê.", "The agent in the cloud stopped without saying why.");
}

async function finishTurn(
  session: CloudSession,
  status: "done" | "error",
  message: string | undefined,
  model: string | undefined,
): Promise<void> {
  const sealed = sealTexts(session);
  // What can't be read now is read when the session is opened again.
  if (status === "done") await showMissed(session, sealed, model).catch(() => undefined);
  touchSession(session.id);
  if (message) session.emit({ type: "error", message });
  // Another prompt has begun meanwhile, and its end will be told.
  if (hasTurn(session)) return;
  session.emit({ type: "status", status });
  session.emit({ type: "done" });
  session.listChanged();
}

/** Shows what the stream lost, or brought before this program listened: the agent's own list still has it. */
async function showMissed(
  session: CloudSession,
  sealed: readonly string[],
  model: string | undefined,
): Promise<void> {
  const { view, conversationId } = session;
  if (!conversationId) return;
  const path = conversationPath(conversationId, `/message?limit=${REREAD_MESSAGES}`);
  const rows = asArray(await askAgent(session.id, path)) ?? [];
  const isOutdated = () => session.view !== view || !session.isCurrent();
  if (isOutdated()) return;
  const takeTurns = inTurns();
  for (const row of rows.map(asRecord)) {
    const message = asRecord(row?.info);
    const [id, role] = [asString(message?.id), asString(message?.role)];
    if (!message || !id || !role) continue;
    if (role === "assistant") announceUsage(session, message, model);
    if (view.shownMessages.has(id)) continue;
    noteAuthor(session, id, role);
    view.shownMessages.add(id);
    if (role !== "assistant") continue;
    for (const part of asArray(row?.parts) ?? []) {
      // Each is compared with all that was shown, and there may be thousands.
      await takeTurns();
      if (isOutdated()) return;
      completePart(session, part, sealed);
    }
  }
}

/** The person stopped it: shown at once, whatever the agent still does. */
export function tellStopped(session: CloudSession): void {
  sealTexts(session);
  session.emit({ type: "status", status: "cancelled" });
  session.emit({ type: "done" });
  session.listChanged();
}
