/*
 * Offers the actions on a session: a context menu, renaming, and a dialog that asks before
 * deleting. The menu hands renaming and deleting back to its caller, which shows the field or
 * dialog, while pinning and archiving go to the host at once. Requests that change a session run
 * through one helper, which reads the list again afterwards and turns a failure into a notice.
 */
import { useEffect } from "preact/hooks";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { MenuEntry } from "../../../shared/protocol/requests.ts";
import { isProjectless } from "../../../shared/sessions/projectless-folder.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { folderAppEntries, openPickedApp } from "../../store/places/folder-apps.ts";
import { placeAreas, useWorkbench, type Workbench } from "../../store/workbench.ts";
import { focusConsole } from "../../ui/keyboard/regions.ts";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { texts } from "./texts.ts";

/** Additional entries for one place, with the actions behind them. */
interface OwnEntries {
  entries: MenuEntry[];
  /**
   * Gets an id that neither the fixed entries nor the folder apps have claimed.
   */
  pick: (id: string) => void;
}

interface MenuActions {
  rename: () => void;
  /** Opens a `DeleteDialog` before anything is deleted. */
  remove: () => void;
  own?: OwnEntries;
}

/** Shows the context menu of a session, drawn by the system. */
export async function showSessionMenu(
  workbench: Workbench,
  meta: SessionMeta,
  { x, y }: { x: number; y: number },
  { rename, remove, own }: MenuActions,
): Promise<void> {
  const sessionId = meta.id;
  // Ids of additional entries must differ from "rename", "pin", "archive" and "delete", since the
  // switch below handles those first.
  const items: MenuEntry[] = [
    ...(own ? [...own.entries, { kind: "separator" as const }] : []),
    { id: "rename", label: texts.rename() },
    { id: "pin", label: meta.pinned ? texts.unpin() : texts.pin() },
    { id: "archive", label: meta.archived ? texts.unarchive() : texts.archive() },
    ...(await folderAppEntries(workbench.host, meta.cwd)),
    { kind: "separator" },
    { id: "delete", label: texts.delete() },
  ];
  // The id is null when nothing was picked.
  const { id } = await workbench.host.request("app/menu/show", { items, x, y });
  switch (id) {
    case null:
      return;
    case "rename":
      return rename();
    case "pin":
      // Sends the opposite of the state the label was made from, so the action matches what the
      // menu said.
      return attempt(workbench, () =>
        workbench.host.request("sessions/setPinned", { sessionId, pinned: !meta.pinned }),
      );
    case "archive":
      return attempt(workbench, () =>
        workbench.host.request("sessions/setArchived", { sessionId, archived: !meta.archived }),
      );
    case "delete":
      return remove();
    default:
      // The folder apps get the id first; it goes to the additional entries only if no app was
      // opened.
      if (!openPickedApp(workbench.host, meta.cwd, id)) own?.pick(id);
  }
}

export async function renameSession(
  workbench: Workbench,
  sessionId: string,
  name: string | null,
): Promise<void> {
  // Null means the title stays, so neither a request nor a new reading of the list is needed.
  if (name !== null) {
    await attempt(workbench, () => workbench.host.request("app/sessions/rename", { sessionId, name }));
  }
}

async function attempt({ notice, sessions }: Workbench, act: () => Promise<unknown>): Promise<void> {
  try {
    await act();
    // Skipped when the action fails, since the error goes straight to the notice.
    await sessions.readList();
    // The row that had the focus may be gone.
    if (document.activeElement === document.body) focusConsole();
  } catch (error) {
    notice.value = errorMessage(error);
  }
}

export function DeleteDialog({ meta, close }: { meta: SessionMeta; close: () => void }) {
  const workbench = useWorkbench();
  // The first area with something to say about this deletion wins, and its text replaces the
  // general one. Areas that return nothing are dropped.
  const [own] = placeAreas(workbench).flatMap(({ deletion }) => deletion?.(workbench, meta) ?? []);
  const state = workbench.sessions.activities.value[meta.id]?.state;
  const { projects } = workbench;
  const { cwd, title } = meta;
  const isInCopy = projects.projectOf(cwd) !== cwd;
  useEffect(() => {
    if (isInCopy) void projects.look(cwd);
  }, [projects, cwd, isInCopy]);
  const repo = projects.repositories.value.get(cwd);
  // Stays empty while the repository is unknown or its head is detached.
  const branch = repo && !repo.isDetached ? repo.currentBranch : "";
  // Without the session, nothing else names a folder that was made for it.
  const detail =
    isInCopy || isProjectless(cwd)
      ? texts.deleteDetailOfOwnFolder(title, cwd, branch)
      : texts.deleteDetail(title);
  const remove = () =>
    attempt(workbench, () => workbench.host.request("sessions/delete", { sessionId: meta.id }));
  return (
    <Question title={texts.deleteTitle()} close={close} yes={texts.deleteNow()} act={remove}>
      {(state === "running" || state === "waiting") && <p>{texts.deleteStops()}</p>}
      <p>{own ?? detail}</p>
    </Question>
  );
}
