import { effect } from "@preact/signals";
import { isElsewhere } from "../../shared/places/place.ts";
import { isProjectless } from "../../shared/sessions/projectless-folder.ts";
import type { Workbench } from "../store/workbench.ts";
import { turnMarks } from "../ui/mark.tsx";
import { tellFoldersApart } from "../words/folders.ts";

/**
 * Reads everything at the start, and again when pushes were missed. When the person returns to the window, it only
 * reads what may have changed outside of it: lists shared with another workbench, and folders.
 */
export function keepFresh({
  account,
  budget,
  host,
  hosts,
  models,
  panes,
  projects,
  sessions,
  settings,
}: Workbench): void {
  const refresh = (hasMissed: boolean) => {
    // If something can't be read, the old content stays until the next occasion.
    void sessions.refresh(hasMissed).then(leaveLostSessions, console.error);
    void projects.read().catch(console.error);
    void hosts.read().catch(console.error);
    void budget.read().catch(console.error);
    // Another workbench may have changed the same settings.
    void settings.read().catch(console.error);
  };
  /** Closes sessions that were deleted while this window was closed. Others may only be waiting for their account. */
  const leaveLostSessions = () => {
    if (sessions.withheld.peek() > 0) return;
    for (const session of panes.sessions.peek()) {
      if (session.history.peek() === "unavailable" && !sessions.metaOf(session)) panes.close(session);
    }
  };
  refresh(true);
  void models.read(false).catch(console.error);

  // Working copies are listed under the project from which they were made.
  effect(() => {
    void projects.findCopies(sessions.list.value.map(({ cwd }) => cwd)).catch(console.error);
  });
  effect(() => {
    const folders = [...projects.recent.value, ...sessions.list.value.map(({ cwd }) => cwd)];
    tellFoldersApart(folders.filter((folder) => !isElsewhere(folder) && !isProjectless(folder)));
  });
  effect(() => {
    account.signIn.value.revision;
    void budget.read().catch(console.error);
  });
  host.onShellEvent((event) => {
    if (event.kind === "activated" || event.kind === "missed") refresh(event.kind === "missed");
    if (event.kind === "activated" || event.kind === "deactivated") turnMarks(event.kind === "activated");
  });
}
