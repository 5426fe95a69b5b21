import type { ShellIntent } from "../../../shared/shortcuts/shell-intent.ts";
import { SHELL_BINDINGS, shellChord } from "../../../shared/shortcuts/shortcuts.ts";
import type { Workbench } from "../../store/workbench.ts";
import { isChord, isMac } from "../../ui/keyboard/chords.ts";
import { focusConsole, renameOpen, stepRegion } from "../../ui/keyboard/regions.ts";
import { openOverlays } from "../../ui/surfaces/overlays.ts";

/**
 * Key combinations that can't be changed. The one for opening a folder is missing, since the application menu handles
 * it.
 */
const FIXED: readonly [chord: string, intent: ShellIntent][] = [
  ["CmdOrCtrl+N", { kind: "newSession" }],
  ["CmdOrCtrl+F", { kind: "find" }],
];
const STOP = "CmdOrCtrl+.";
const PASTE = "CmdOrCtrl+V";

/** Carries out key combinations; the menus only show them. */
export function listenToKeys(workbench: Workbench): void {
  const onMac = isMac();
  window.addEventListener("keydown", (event) => {
    if (event.defaultPrevented || event.isComposing) return;
    if (event.key === "F6") {
      event.preventDefault();
      stepRegion(!event.shiftKey);
      return;
    }
    if (event.key === "F2" && openOverlays().length === 0) {
      event.preventDefault();
      renameOpen();
      return;
    }
    // An open menu or dialog closes itself.
    if (event.key === "Escape" && openOverlays().length === 0) {
      // Settings and schedules have no console: Escape leads back from there, unless the person is filling in a form.
      if (!focusConsole() && !isFillingIn(event)) workbench.go.toHome();
      return;
    }
    const place = workbench.go.place.peek();
    if (isChord(event, STOP, onMac) && place.tab === "agent") {
      event.preventDefault();
      const { session } = place;
      // A subagent may go on in the background.
      const told = workbench.sessions.activities.peek()[session.id.peek() ?? ""];
      const isAtWork = session.status.peek() === "running" || told?.state === "running";
      if (isAtWork) void workbench.conversation.stop(session);
      return;
    }
    if (isChord(event, STOP, onMac) && place.tab === "chat") {
      event.preventDefault();
      void workbench.chats.stop(workbench.chats.open(place.page));
      return;
    }
    const intent = intentOf(event, workbench, onMac);
    if (intent && workbench.carryOut(intent)) event.preventDefault();
    // What is typed or pasted after reading or copying something is meant for the agent.
    if (!intent && isWriting(event, onMac)) focusConsole();
  });
}

/**
 * Letters and pasted content go to the console unless one of these elements has the focus. The last is a page that is
 * still loading: what one types then, such as a password, is meant for it.
 */
const TEXT_FIELD = "input:not([type=radio], [type=checkbox]), textarea";
const WANTS_TEXT = `${TEXT_FIELD}, [popover], dialog, [aria-busy=true]`;

/** A form that was opened has a button to cancel it; single fields that are always there don't. */
const OPENED_FORM = "main form button[type=button]";

function isWriting(event: KeyboardEvent, onMac: boolean): boolean {
  const { key, ctrlKey, metaKey, altKey, target } = event;
  const isLetter = key.length === 1 && key !== " " && !ctrlKey && !metaKey && !altKey;
  if (!isLetter && !isChord(event, PASTE, onMac)) return false;
  return target instanceof HTMLElement && !target.closest(WANTS_TEXT);
}

const isFillingIn = ({ target }: KeyboardEvent) =>
  (target instanceof HTMLElement && target.matches(TEXT_FIELD)) ||
  document.querySelector(OPENED_FORM) !== null;

function intentOf(
  event: KeyboardEvent,
  { go, settings }: Workbench,
  onMac: boolean,
): ShellIntent | undefined {
  const overrides = settings.current.peek().shortcutOverrides;
  const binding = SHELL_BINDINGS.find(({ id }) => {
    const chord = shellChord(id, overrides);
    return chord !== null && isChord(event, chord, onMac);
  });
  const intent = binding?.intent ?? FIXED.find(([chord]) => isChord(event, chord, onMac))?.[1];
  // In the chat tab, "new" means a new conversation.
  return intent?.kind === "newSession" && go.place.peek().tab === "chat"
    ? { kind: "newConversation" }
    : intent;
}
