import { requestName } from "../../../store/conversation/attachments.ts";
import type { Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { IconButton } from "../../../ui/icon-button.tsx";
import { focusConsole } from "../../../ui/keyboard/regions.ts";
import { texts } from "./texts.ts";

/** Texts that wait for the end of the turn, each to be changed or taken back. */
export function FollowUps({ session }: { session: Session }) {
  const { conversation } = useWorkbench();
  if (session.followUps.value.length === 0) return null;
  const isRunning = session.status.value === "running";
  return (
    <ul class="follow-ups">
      {session.followUps.value.map((followUp) => (
        <li key={followUp}>
          <span class="faint">{texts.later()}</span>
          <span class="grow cut">{requestName(followUp)}</span>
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
              session.followUps.value = session.followUps.peek().filter((other) => other !== followUp);
              focusConsole();
            }}
          />
        </li>
      ))}
    </ul>
  );
}
