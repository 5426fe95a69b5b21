import type { ShellIntent } from "../../../shared/shortcuts/shell-intent.ts";
import { SHELL_BINDINGS, shellChord } from "../../../shared/shortcuts/shortcuts.ts";
import type { Workbench } from "../../store/workbench.ts";
import { isChord, isMac } from "../../ui/keyboard/chords.ts";
import { focusConsole, stepRegion } from "../../ui/keyboard/regions.ts";
import { openOverlays } from "../../ui/surfaces/overlays.ts";

/** Chords that nobody can rebind. Opening a folder is missing: the application menu claims its chord itself. */
const FIXED: readonly [chord: string, intent: ShellIntent][] = [
  ["CmdOrCtrl+N", { kind: "newSession" }],
  ["CmdOrCtrl+F", { kind: "find" }],
];
const STOP = "CmdOrCtrl+.";

/** The menus only show their chords; the page carries them out. */
export function listenToKeys(workbench: Workbench): void {
  const onMac = isMac();
  window.addEventListener("keydown", (event) => {
    if (event.defaultPrevented || event.isComposing) return;
    if (event.key === "F6") {
      event.preventDefault();
      stepRegion(!event.shiftKey);
      return;
    }
    // An open menu or dialog closes by itself.
    if (event.key === "Escape" && openOverlays().length === 0) {
      // Settings and schedules have no console: from there it is one step back, unless one fills in something.
      if (!focusConsole() && !isFillingIn(event)) workbench.go.toHome();
      return;
    }
    const place = workbench.go.place.peek();
    if (isChord(event, STOP, onMac) && place.tab === "agent") {
      event.preventDefault();
      if (place.session.status.peek() === "running") void workbench.conversation.stop(place.session);
      return;
    }
    if (isChord(event, STOP, onMac) && place.tab === "chat") {
      event.preventDefault();
      void workbench.chats.stop(workbench.chats.open(place.page));
      return;
    }
    const intent = intentOf(event, workbench, onMac);
    if (intent && workbench.carryOut(intent)) event.preventDefault();
    // Whoever types after reading or copying something means the agent.
    if (!intent && isTyping(event)) focusConsole();
  });
}

/** Letters mean nothing to buttons and texts; only fields and open menus want them. */
const TEXT_FIELD = "input:not([type=radio], [type=checkbox]), textarea";
const WANTS_LETTERS = `${TEXT_FIELD}, [popover], dialog`;

/** One that can be cancelled, other than the single fields that always stand there. */
const OPENED_FORM = "main form button[type=button]";

function isTyping({ key, ctrlKey, metaKey, altKey, target }: KeyboardEvent): boolean {
  if (key.length !== 1 || key === " " || ctrlKey || metaKey || altKey) return false;
  return target instanceof HTMLElement && !target.closest(WANTS_LETTERS);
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
  // What is new is what the tab in sight is about.
  return intent?.kind === "newSession" && go.place.peek().tab === "chat"
    ? { kind: "newConversation" }
    : intent;
}
