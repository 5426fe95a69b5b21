/*
 * Shows a dialog with the key combinations that have something to act on among the workbench's
 * areas. Bindings are first filtered by area, then paired with their current chord, and two fixed
 * rows are put in front of them.
 */
import { SHELL_BINDINGS, shellChord } from "../../shared/shortcuts/shortcuts.ts";
import { useWorkbench } from "../store/workbench.ts";
import { chordText } from "../ui/chords.ts";
import { Dialog } from "../ui/dialog.tsx";
import { shellCopy } from "../ui/text.ts";

/** Every chord that works now: those of areas that are not there yet do nothing and are left out. */
export function ShortcutsDialog({ close }: { close: () => void }) {
  const { areas, settings } = useWorkbench();
  const tabs = areas.flatMap((area) => (area.kind === "main" ? [area.tab] : []));
  // A binding for a tab needs a main area with that tab. Any other intent needs a commands area
  // with an entry for its kind: toggleSidebar, for instance, is listed only if some area has
  // intents.toggleSidebar.
  const isOffered = ({ intent }: (typeof SHELL_BINDINGS)[number]) =>
    intent.kind === "tab"
      ? tabs.includes(intent.tab)
      : areas.some((area) => area.kind === "commands" && area.intents[intent.kind]);
  const rows = SHELL_BINDINGS.filter(isOffered).flatMap((binding) => {
    const chord = shellChord(binding.id, settings.current.value.shortcutOverrides);
    // Bindings without a chord yield an empty array and so vanish from the list.
    return chord ? [[binding.label, chordText(chord)] as const] : [];
  });
  // These two are added after the filter, so they are listed whatever areas exist.
  rows.unshift(
    [shellCopy.menuNewSession(), chordText("CmdOrCtrl+N")],
    [shellCopy.menuFind(), chordText("CmdOrCtrl+F")],
  );
  return (
    <Dialog title={shellCopy.shortcutsTitle()} close={close}>
      <dl class="shortcuts">
        {rows.map(([label, chord]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>
              <kbd>{chord}</kbd>
            </dd>
          </div>
        ))}
      </dl>
      <div class="actions">
        <button type="button" class="button quiet" onClick={close}>
          {shellCopy.menuCloseWindow()}
        </button>
      </div>
    </Dialog>
  );
}
