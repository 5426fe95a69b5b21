/*
 * Shows the messages that are still on their way as rows above the console. Rows for messages
 * being delivered only inform and appear after a delay, while those for later messages have
 * buttons that change the session or call the conversation. Rows are keyed by the writing objects
 * themselves, so a message must remain the same object for as long as it waits; a copy would count
 * as a new row.
 */
import { useComputed } from "@preact/signals";
import { useEffect, useState } from "preact/hooks";
import { requestName } from "../../../store/conversation/attachments.ts";
import { nextMode, type Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import type { Writing } from "../../../store/writing/writing.ts";
import { IconButton } from "../../../ui/icon-button.tsx";
import { focusConsole } from "../../../ui/keyboard/regions.ts";
import { texts as codeTexts } from "../texts.ts";
import { texts } from "./texts.ts";

/** A working agent mostly takes a message before anyone could read this. */
const DELIVERY_SHOWN_AFTER_MS = 500;

/**
 * Messages waiting for the agent, or for an earlier request to be taken back, followed by those waiting for the end of
 * the turn, which can be edited or removed.
 */
export function FollowUps({ session }: { session: Session }) {
  const { conversation } = useWorkbench();
  const isRunning = session.status.value === "running";
  const { sent } = session;
  // Compared with each follow-up's own mode below, so that a row names its mode only where it
  // differs from the next one.
  const mode = useComputed(() => nextMode(session)).value;
  // The sent request is listed only while the session is rewinding, behind the deliveries.
  const delivered = [...session.delivering.value, ...(sent.value && session.isRewinding ? [sent.value] : [])];
  if (session.followUps.value.length + delivered.length === 0) return null;
  return (
    <ul class="follow-ups">
      {delivered.map((text) => (
        <Delivery key={text} text={text} />
      ))}
      {session.followUps.value.map((followUp) => (
        <li key={followUp}>
          <span class="faint">{texts.later()}</span>
          <span class="grow cut">{requestName(followUp)}</span>
          {followUp.mode && followUp.mode !== mode && (
            <span class="faint">{codeTexts.modes[followUp.mode]()}</span>
          )}
          {!isRunning && (
            <button type="button" class="button" onClick={() => conversation.sendNow(session, followUp)}>
              {texts.sendLater()}
            </button>
          )}
          <IconButton
            icon="pencil"
            name={texts.editLater()}
            press={() => {
              conversation.takeBack(session, followUp);
              focusConsole();
            }}
          />
          <IconButton
            icon="cross"
            name={texts.dropLater()}
            press={() => {
              // Compares objects, not text, so of two messages with the same words only the chosen
              // one goes. The signal needs a new array to notice the change.
              session.followUps.value = session.followUps.peek().filter((other) => other !== followUp);
              // The pressed button disappears with its row, which would leave the keyboard focus
              // nowhere.
              focusConsole();
            }}
          />
        </li>
      ))}
    </ul>
  );
}

function Delivery({ text }: { text: Writing }) {
  const [isSlow, setSlow] = useState(false);
  // Runs once for each row. A message taken after 200 ms removes its row, which clears the timer,
  // so nothing ever flashes up.
  useEffect(() => {
    const timer = setTimeout(() => setSlow(true), DELIVERY_SHOWN_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!isSlow) return null;
  return (
    <li>
      <span class="faint">{texts.delivering()}</span>
      <span class="grow cut">{requestName(text)}</span>
    </li>
  );
}
