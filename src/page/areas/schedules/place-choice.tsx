/*
 * Lets the person choose where a scheduled task works. Both menus write to the same draft through
 * change: targetSessionId names a session, and null stands for a new one, for which the second
 * field then asks for a folder. A task that is fixed to its session shows only the title, without
 * a menu.
 */
import { isElsewhere } from "../../../shared/places/place.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Field } from "../../ui/forms/field.tsx";
import { Icon } from "../../ui/icons.tsx";
import { ChoiceMenu } from "../../ui/surfaces/popup.tsx";
import { folderName } from "../../words/folders.ts";
import type { Change, TaskDraft } from "./task-draft.ts";
import { texts } from "./texts.ts";

/**
 * Caps the sessions in the menu, counted after those from elsewhere are filtered out. Of 60 local
 * sessions the first 40 are offered, in the order of the list.
 */
const OFFERED_SESSIONS = 40;

interface PlaceProps {
  draft: TaskDraft;
  change: Change;
  /** The task has run in one session from the start and can't be moved. */
  isFixed: boolean;
}

/** Where the agent works: in a folder, or in an existing session. */
export function PlaceChoice({ draft, change, isFixed }: PlaceProps) {
  const { projects, sessions } = useWorkbench();
  const { targetSessionId, projectPath } = draft;
  const local = sessions.list.value.filter(({ cwd }) => !isElsewhere(cwd));
  // Archived sessions are searched too, so a fixed task still shows the title of a session that
  // was archived. If it is in neither list, goneSession stands in.
  const target = [...local, ...sessions.archived.value].find(({ id }) => id === targetSessionId);
  // The draft's folder comes first and the Set removes its repetition: with "/b" chosen and "/a",
  // "/b" recent, the menu offers "/b", "/a". A chosen folder is thus offered even if it isn't
  // recent.
  const folders = [...new Set([...(projectPath === null ? [] : [projectPath]), ...projects.recent.value])];
  const pick = async () => {
    // An empty answer leaves the draft as it is.
    const folder = await projects.pick();
    if (folder) change({ projectPath: folder });
  };
  return (
    <>
      <Field label={texts.session()} help={texts.sessionHelp()}>
        {() =>
          isFixed ? (
            <span class="cut fixed-session">{target?.title ?? texts.goneSession()}</span>
          ) : (
            <ChoiceMenu
              name={texts.session()}
              class="quiet session-choice"
              choices={[
                { value: null, label: texts.newSession() },
                ...local.slice(0, OFFERED_SESSIONS).map(({ id, title, cwd }) => ({
                  ...{ value: id, label: title, detail: folderName(cwd) },
                })),
              ]}
              chosen={targetSessionId}
              choose={(id) => {
                // A chosen session brings its folder along. For null nothing is found, the spread
                // adds no field, and the folder chosen before remains.
                const chosen = local.find((session) => session.id === id);
                change({ targetSessionId: id, ...(chosen && { projectPath: chosen.cwd }) });
              }}
            />
          )
        }
      </Field>
      {targetSessionId === null && (
        <Field label={texts.folder()}>
          {() => (
            <span class="actions">
              <ChoiceMenu
                name={texts.folder()}
                class="quiet"
                choices={[
                  ...folders.map((folder) => ({
                    ...{ value: folder, label: folderName(folder), detail: folder },
                  })),
                  { value: null, label: folderName("") },
                ]}
                chosen={projectPath}
                choose={(folder) => change({ projectPath: folder })}
              />
              <button
                type="button"
                class="button quiet only-icon"
                aria-label={texts.otherFolder()}
                title={texts.otherFolder()}
                onClick={() => void pick()}
              >
                <Icon name="folder" />
              </button>
            </span>
          )}
        </Field>
      )}
    </>
  );
}
