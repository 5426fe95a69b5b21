/*
 * Lists the key combinations in a dialog: first the fixed ones, then those offered by the
 * workbench, with the person's own changes applied. The rows are built anew in each drawing, and
 * the label serves as the key of its row, so no two rows may share a label.
 */
import { shellChord } from "../../../shared/shortcuts/shortcuts.ts";
import { shellCopy, text } from "../../language.ts";
import { offeredBindings, useWorkbench } from "../../store/workbench.ts";
import { chordText } from "../../ui/keyboard/chords.ts";
import { Dialog } from "../../ui/surfaces/dialog.tsx";

/** The key combinations that can't be changed. */
const fixedRows = (): (readonly [label: string, chord: string])[] => [
  [shellCopy.menuNewSession(), chordText("CmdOrCtrl+N")],
  [shellCopy.menuOpenFolder(), chordText("CmdOrCtrl+O")],
  [text("Parar o agente", "Stop the agent"), chordText("CmdOrCtrl+.")],
  [shellCopy.menuFind(), chordText("CmdOrCtrl+F")],
  [text("Próximo resultado", "Next result"), chordText("CmdOrCtrl+G")],
  [text("Renomear a sessão escolhida", "Rename the chosen session"), "F2"],
  [text("Ir de uma parte da janela a outra", "Go from one part of the window to another"), "F6"],
];

/** All key combinations that work now, without those of missing areas. */
export function ShortcutsDialog({ close }: { close: () => void }) {
  const workbench = useWorkbench();
  // Reading the settings through value draws the list again when an override changes while the
  // dialog is open.
  const rows = offeredBindings(workbench).flatMap((binding) => {
    const chord = shellChord(binding.id, workbench.settings.current.value.shortcutOverrides);
    // A binding can be left without a chord. The empty array then makes flatMap drop its row,
    // where map would leave a gap.
    return chord ? [[binding.label, chordText(chord)] as const] : [];
  });
  // Put in front only now, so the fixed rows pass through neither the overrides nor the check for
  // a missing chord.
  rows.unshift(...fixedRows());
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
