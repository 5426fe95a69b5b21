import { isElsewhere } from "../../../shared/places/place.ts";
import type { AgentIntent } from "../../../shared/protocol/agent-events.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import { withoutUnseenLetters } from "../../../shared/text/unsafe-text.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import type { Host } from "../../host/bridge.ts";
import { text as inLanguage } from "../../language.ts";
import type { Settings } from "../account/settings.ts";
import { giveBack, type Session } from "../session/session.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { NOTHING_WRITTEN, type Writing } from "../writing/writing.ts";
import { type Add, attachFiles } from "./attachments.ts";
import { createAttempts } from "./attempt.ts";
import { createEarlierRequests, type EarlierRequests } from "./earlier-requests.ts";
import { createSending, type Sending } from "./sending.ts";
import { modesOf, type Places, type StartOptions, storeModes } from "./starting.ts";

/**
 * The person's actions in a conversation. Failures are shown in the session's `problem`, and unsent texts return to
 * its console.
 */
export interface Conversation extends EarlierRequests, Pick<Sending, "stop" | "sendNow"> {
  /** Sends the console's text: as a new turn, into the running one, or after it, depending on the settings. */
  send(session: Session, git?: StartOptions["git"]): Promise<void>;
  sendText(session: Session, text: string, intent?: AgentIntent): Promise<void>;
  /** Adds files to the unsent request, or to another text, as `add` does. */
  attach(session: Session, files: readonly File[], add?: Add): Promise<void>;
  compact(session: Session): Promise<void>;
  setModel(session: Session, model: string): Promise<void>;
  setModes(session: Session, modes: { mode?: AgentMode; permissionMode?: PermissionMode }): Promise<void>;
  /** Moves a waiting message back into the console. */
  takeBack(session: Session, followUp: Writing): void;
}

export function createConversation(
  host: Host,
  sessions: Sessions,
  settings: Settings,
  places: Places,
  /** Called for every failure, since the person may be looking at another session. */
  failed: (session: Session, problem: string) => void,
  now: () => number = Date.now,
): Conversation {
  const { attempt, fail } = createAttempts(failed);
  const sending = createSending({ host, sessions, settings, places, attempt, now });
  /** Other actions of the agent also need a prepared place. */
  const settle = (session: Session) => places.settle(session, new AbortController().signal);

  const setModes: Conversation["setModes"] = async (session, chosen) => {
    const { mode, permissionMode } = chosen;
    if (mode) {
      session.mode.value = mode;
      // It also holds for a text that was to be planned and is back in the console.
      const { mode: _, ...writing } = session.writing.peek();
      session.writing.value = writing;
    }
    if (permissionMode) session.permissionMode.value = permissionMode;
    if (session.id.peek() === null) return;
    session.unstoredModes.value = { ...session.unstoredModes.peek(), ...chosen };
    // The host takes both modes at once, and the other one comes with the history.
    if (session.history.peek() !== "read") await sessions.readHistory(session);
    await attempt(session, () => storeModes(host, session, modesOf(session, settings)));
  };

  return {
    ...createEarlierRequests(host, sessions, sending, attempt, settle),
    async send(session, git) {
      // Without one of its files the request would have another meaning.
      const attaching = session.attaching.peek().map(({ done }) => done);
      if (attaching.length > 0 && (await Promise.all(attaching)).includes(false)) return;
      const writing = session.writing.peek();
      if (writing.attachments.length > 0 && isElsewhere(session.folder.peek())) {
        fail(session, `${staysHere()} ${removeThem()}`);
        return;
      }
      // What the menu has shown with a text that had come back also holds for the next one: the person refines the plan.
      const { mode } = writing;
      if (mode && mode !== session.mode.peek()) void setModes(session, { mode });
      session.writing.value = NOTHING_WRITTEN;
      await sending.send(session, { ...writing, text: writing.text.trim() }, git ? { git } : {});
    },
    sendText(session, quoting, intent) {
      const text = withoutUnseenLetters(quoting);
      return sending.send(session, { ...NOTHING_WRITTEN, text, ...(intent && { intent }) });
    },
    sendNow: sending.sendNow,
    stop: sending.stop,
    async attach(session, files, add) {
      if (isElsewhere(session.folder.peek())) {
        fail(session, staysHere());
        return;
      }
      const problems = await attachFiles(host, session, files, add);
      if (problems.length > 0) fail(session, problems.join("\n"));
    },
    async compact(session) {
      // The host takes no message from now on, although the agent may first have to start.
      session.compacting.value = true;
      // This waits for the end. But only the start can fail: what happens later is told by events.
      await attempt(session, async () => {
        await settle(session);
        await host.request("agent/compact", { sessionId: session.id.peek() ?? "" });
      });
      session.compacting.value = false;
    },
    async setModel(session, model) {
      const sessionId = session.id.peek();
      // Also if it has an id: while it still begins, this one is stored once more.
      session.model.value = model;
      if (sessionId) await attempt(session, () => host.request("sessions/setModel", { sessionId, model }));
    },
    setModes,
    takeBack(session, followUp) {
      sending.drop(session, followUp);
      giveBack(session, followUp);
    },
  };
}

const staysHere = () =>
  inLanguage(
    "Arquivos deste computador não chegam ao agente em outro lugar.",
    "Files of this computer do not reach an agent elsewhere.",
  );

const removeThem = () => inLanguage("Remova-os para enviar.", "Remove them to send.");
