import { shellChord } from "../../shared/shortcuts/shortcuts.ts";
import { shellCopy } from "../language.ts";
import { useWorkbench } from "../store/workbench.ts";
import { Icon } from "../ui/icons.tsx";
import { chordText } from "../ui/keyboard/chords.ts";
import "../ui/conversation/sidebar-rows.css";

interface SidebarTopProps {
  /** The name of the button, and whether a new conversation is already open. */
  label: string;
  isNew: boolean;
  begin: () => void;
}

/** Above a list of conversations: buttons for a new one and for the search. */
export function SidebarTop({ label, isNew, begin }: SidebarTopProps) {
  const { dialog, settings } = useWorkbench();
  return (
    <>
      <button type="button" class="button" aria-current={isNew ? "page" : undefined} onClick={begin}>
        <Icon name="plus" />
        {label}
        <kbd>{chordText("CmdOrCtrl+N")}</kbd>
      </button>
      <button
        type="button"
        class="button"
        onClick={() => {
          dialog.value = "palette";
        }}
      >
        <Icon name="search" />
        {shellCopy.palettePanelAccessibilityLabel()}
        <kbd>{chordText(shellChord("palette", settings.current.value.shortcutOverrides) ?? "")}</kbd>
      </button>
    </>
  );
}
