import { signal } from "@preact/signals";
import { text } from "../language.ts";
import { onePer } from "../store/one-per.ts";
import { useWorkbench, type Workbench } from "../store/workbench.ts";
import { Icon } from "../ui/icons.tsx";
import { ChoiceMenu } from "../ui/surfaces/popup.tsx";
import { folderName } from "../words/folders.ts";
import "../ui/forms/settings-rows.css";

/** The selected project, shared by all settings that belong to a project. */
const choiceOf = onePer((_workbench: Workbench) => signal<string | undefined>(undefined));

/** The project whose settings are shown; "" when there is none. */
export function useChosenProject(): string {
  const workbench = useWorkbench();
  const chosen = choiceOf(workbench).value;
  // The chosen folder may have been deleted.
  const [latest = "", ...others] = workbench.projects.recent.value;
  return others.find((folder) => folder === chosen) ?? latest;
}

/** Selects the project; not shown as long as there is none. */
export function ProjectChoice() {
  const workbench = useWorkbench();
  const chosen = useChosenProject();
  const folders = workbench.projects.recent.value;
  if (folders.length === 0) return null;
  return (
    <ChoiceMenu
      name={text("Projeto", "Project")}
      class="quiet"
      choices={folders.map((folder) => ({ value: folder, label: folderName(folder), detail: folder }))}
      chosen={chosen}
      choose={(folder) => {
        choiceOf(workbench).value = folder;
      }}
      label={
        <span class="project-name">
          <Icon name="folder" />
          {folderName(chosen)}
        </span>
      }
    />
  );
}
