import { effect } from "@preact/signals";
import type { Workbench } from "../store/workbench.ts";
import { turnMarks } from "../ui/mark.tsx";

/**
 * Reads everything once, and again when pushes were missed. Whoever comes back to the window may have worked elsewhere
 * meanwhile, with another workbench or in the folders: only that is read then.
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
    // What cannot be read now is read at the next occasion; what is shown stays.
    void sessions.refresh(hasMissed).then(leaveLostSessions, console.error);
    void projects.read().catch(console.error);
    void hosts.read().catch(console.error);
    void budget.read().catch(console.error);
    // Another workbench keeps the same ones.
    void settings.read().catch(console.error);
  };
  /** Those that were deleted while this window was closed. Others may only wait for their account. */
  const leaveLostSessions = () => {
    if (sessions.withheld.peek() > 0) return;
    for (const session of panes.sessions.peek()) {
      if (session.history.peek() === "unavailable" && !sessions.metaOf(session)) panes.close(session);
    }
  };
  refresh(true);
  void models.read(false).catch(console.error);

  effect(() => {
    account.signIn.value.revision;
    void budget.read().catch(console.error);
  });
  host.onShellEvent((event) => {
    if (event.kind === "activated" || event.kind === "missed") refresh(event.kind === "missed");
    if (event.kind === "activated" || event.kind === "deactivated") turnMarks(event.kind === "activated");
  });
}
