/*
 * Lays out one conversation: a header, the find bar, the timeline and a dock with problems, cards
 * and the console. The parts share the `Session` and react to its signals, so little is passed
 * between them. The exception is a signal for jumps: the header's menu writes a turn number into
 * it and the timeline receives it. The header also keeps the branch of the session's folder up to
 * date and holds the state for renaming and deleting.
 */
import { type Signal, useSignal, useSignalEffect } from "@preact/signals";
import { useState } from "preact/hooks";
import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import type { MenuEntry } from "../../../shared/protocol/requests.ts";
import type { Session } from "../../store/session/session.ts";
import { documentOpener } from "../../store/window/documents.ts";
import { panelsOf, placeAreaOf, useWorkbench } from "../../store/workbench.ts";
import { DocumentOpener } from "../../text/document-link.tsx";
import { RenameField, useFocusAfterRename } from "../../ui/conversation/rename-field.tsx";
import { useCopy } from "../../ui/copy.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { menuPlace } from "../../ui/surfaces/menu-place.ts";
import { folderName, folderPath } from "../../words/folders.ts";
import { useStateAnnouncements } from "./announcements.ts";
import { Cards } from "./cards/cards.tsx";
import { ClosePane } from "./close-pane.tsx";
import { Console } from "./console/console.tsx";
import { RunState } from "./console/run-state.tsx";
import { FindBar } from "./find/find-bar.tsx";
import { Problem } from "./problem.tsx";
import { DeleteDialog, renameSession, showSessionMenu } from "./session-menu.tsx";
import { texts } from "./texts.ts";
import { Timeline } from "./timeline/timeline.tsx";
import "./timeline/timeline.css";

export function ConversationView({ session }: { session: Session }) {
  const workbench = useWorkbench();
  // The number of the turn to jump to, null until a mark is picked. It is handed on as a signal
  // and not read here, so a jump doesn't render the whole view again.
  const target = useSignal<number | null>(null);
  // Capitalized because JSX takes a lowercase name for an HTML element. Places without a note
  // leave it undefined, and the dock then shows none.
  const Note = placeAreaOf(workbench, session.folder.value)?.note;
  useStateAnnouncements(session);
  return (
    <>
      <Header session={session} jump={target} />
      <FindBar session={session} />
      <DocumentOpener.Provider value={documentOpener(workbench, session)}>
        <Timeline session={session} target={target} />
      </DocumentOpener.Provider>
      <div class="dock">
        <Problem session={session} />
        {Note && <Note session={session} />}
        <Cards session={session} />
        <Console session={session}>
          <RunState session={session} />
        </Console>
      </div>
    </>
  );
}

function Header({ session, jump }: { session: Session; jump: Signal<number | null> }) {
  const workbench = useWorkbench();
  const { hosts, panes, projects, sessions } = workbench;
  const [isRenaming, setRenaming] = useState(false);
  const [isDeleting, setDeleting] = useState(false);
  // The title button is gone while the rename field takes its place, so the hook is told about the
  // change and supplies the ref for the button that comes back.
  const titleButton = useFocusAfterRename(isRenaming);
  // Without this entry the title can't be renamed, and neither the menu nor the delete dialog is
  // shown.
  const meta = sessions.metaOf(session);
  const folder = session.folder.value;
  const branch = projects.repositories.value.get(folder)?.currentBranch;
  // Runs again when the folder or the status changes. The repositories are read with `peek`, so a
  // change to them doesn't start another look. While a run goes on, a folder that is already known
  // is left alone; once the status is no longer "running", it is looked at again. The empty folder
  // is never looked at.
  useSignalEffect(() => {
    const { value } = session.folder;
    hosts.reach(value);
    // Read again after each run, since the agent may have changed the branch, and at once for a new working copy.
    if (value !== "" && (session.status.value !== "running" || !projects.repositories.peek().has(value)))
      void projects.look(value, true);
  });

  // The id carries the turn number through the menu: turn 12 becomes "mark 12", and `pick` below
  // turns it back into 12.
  const marks = session.marks.value.map(
    ({ turnIndex, title }): MenuEntry => ({ id: `mark ${turnIndex}`, label: title }),
  );
  // A session without marks gets one disabled entry, so that the submenu isn't empty. Its id holds
  // no number, so it must stay disabled: `pick` would make NaN of it.
  const ownEntries = {
    entries: [
      {
        kind: "submenu" as const,
        label: texts.marks(),
        items: marks.length > 0 ? marks : [{ id: "none", label: texts.noMarks(), enabled: false }],
      },
    ],
    pick: (id: string) => {
      jump.value = Number(id.replace("mark ", ""));
    },
  };
  // With `||` an empty title falls back as well, not just a missing one.
  const title = meta?.title || texts.untitled();
  return (
    <header class="bar">
      {isRenaming && meta ? (
        <RenameField
          name={texts.sessionName()}
          title={title}
          canBeEmpty
          done={(name) => {
            // The field closes at once and doesn't wait for the host to store the name.
            setRenaming(false);
            void renameSession(workbench, meta.id, name);
          }}
        />
      ) : (
        <h1 class="cut">
          <button
            type="button"
            data-title
            ref={titleButton}
            title={texts.rename()}
            disabled={!meta}
            onClick={() => setRenaming(true)}
          >
            <span dir="auto">{title}</span>
          </button>
        </h1>
      )}
      {folder === CLOUD_FOLDER && (
        <span class="place-name">
          <Icon name="globe" />
          {folderName(folder)}
        </span>
      )}
      {folder !== "" && folder !== CLOUD_FOLDER && <Folder key={folder} folder={folder} />}
      {branch && (
        <span class="place-name wide-only">
          <Icon name="branch" />
          <span class="cut">{branch}</span>
        </span>
      )}
      <span class="grow" />
      {panes.focused.value === session && <PanelButtons />}
      {meta && (
        <button
          type="button"
          class="button only-icon"
          aria-label={texts.more()}
          title={texts.more()}
          aria-haspopup="menu"
          onClick={(event) => {
            // The menu just switches these states on; the rename field and the dialog are drawn by
            // the header, so they outlast the menu.
            const actions = { rename: () => setRenaming(true), remove: () => setDeleting(true) };
            void showSessionMenu(workbench, meta, menuPlace(event), { ...actions, own: ownEntries });
          }}
        >
          <Icon name="more" />
        </button>
      )}
      <ClosePane session={session} />
      {isDeleting && meta && <DeleteDialog meta={meta} close={() => setDeleting(false)} />}
    </header>
  );
}

/** Shown for a session without a project, whose folder would be hard to find otherwise. */
function Folder({ folder }: { folder: string }) {
  // The header gives this component the folder as its key, so the notice that a path was copied
  // doesn't carry over to another folder.
  const [isCopied, copy] = useCopy();
  return (
    <button
      type="button"
      class="button place-name"
      title={texts.copyPath(folderPath(folder))}
      onClick={() => copy(folderPath(folder))}
    >
      <Icon name="folder" />
      <span class="cut">{isCopied ? texts.pathCopied() : folderName(folder)}</span>
    </button>
  );
}

/**
 * The open panel belongs to the layout of the workbench, not to a session. That is why the header
 * draws these buttons just in the focused pane: with two panes side by side they would otherwise
 * appear twice and do the same.
 */
function PanelButtons() {
  const workbench = useWorkbench();
  const { panel } = workbench.layout;
  return (
    <>
      {panelsOf(workbench).map(({ id, icon, title }) => (
        <IconButton
          key={id}
          icon={icon}
          name={title()}
          pressed={panel.value === id}
          press={() => {
            // Pressing the button of the open panel closes it, and pressing another one replaces
            // it, so at most one panel is open.
            panel.value = panel.peek() === id ? null : id;
          }}
        />
      ))}
    </>
  );
}
