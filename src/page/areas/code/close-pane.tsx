/*
 * Closes a conversation's pane, though not the last one, or moves on to a neighbouring pane. Both
 * ways end by giving the keyboard to the pane that is then focused.
 */
import type { Session } from "../../store/session/session.ts";
import { useWorkbench, type Workbench } from "../../store/workbench.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { focusPane } from "../../ui/keyboard/regions.ts";
import { texts } from "./texts.ts";

export function ClosePane({ session }: { session: Session }) {
  const workbench = useWorkbench();
  if (workbench.panes.sessions.value.length === 1) return null;
  return <IconButton icon="cross" name={texts.closePane()} press={() => closePane(workbench, session)} />;
}

/** Removes a conversation from the screen; its agent goes on. */
export function closePane({ panes }: Workbench, session: Session): void {
  const count = panes.sessions.peek().length;
  if (count === 1) return;
  panes.close(session);
  panes.setCount(count - 1);
  focusPane(panes.focused.peek().draftId);
}

export function cyclePane({ panes }: Workbench, { forward }: { forward: boolean }): void {
  const all = panes.sessions.peek();
  // Backwards from the first of three gives -1, which `at` reads as the last; forwards from the
  // last, 3 % 3 gives 0.
  const next = all.at((all.indexOf(panes.focused.peek()) + (forward ? 1 : -1)) % all.length);
  if (!next) return;
  panes.focus(next);
  focusPane(next.draftId);
}
