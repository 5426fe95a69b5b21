import { effect } from "@preact/signals";
import type { Workbench } from "../store/workbench.ts";

const BEAT_MS = 5000;
/** A beat this late means that the page stood still: the host gives up on such a page without telling it. */
const STOOD_STILL_MS = 20_000;

/** Reads everything once, and again whenever pushes may have been missed. */
export function keepFresh({
  account,
  budget,
  host,
  hosts,
  layout,
  models,
  panes,
  projects,
  sessions,
}: Workbench): void {
  const refresh = () => {
    // What cannot be read now is read at the next occasion; what is shown stays.
    void sessions.refresh().then(leaveLostSessions, console.error);
    void projects.read().catch(console.error);
    void hosts.read().catch(console.error);
    void budget.read().catch(console.error);
  };
  /** Those that were deleted while this window was closed. */
  const leaveLostSessions = () => {
    for (const session of panes.sessions.peek()) {
      if (session.history.peek() === "unavailable" && !sessions.metaOf(session)) panes.close(session);
    }
  };
  refresh();
  void models.read(false).catch(console.error);

  effect(() => {
    account.signIn.value.revision;
    void budget.read().catch(console.error);
  });
  host.onShellEvent((event) => {
    if (event.kind === "activated") refresh();
  });
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") refresh();
    else layout.save();
  });
  window.addEventListener("pagehide", () => layout.save());

  let lastBeat = Date.now();
  setInterval(() => {
    const late = Date.now() - lastBeat - BEAT_MS;
    lastBeat = Date.now();
    if (late > STOOD_STILL_MS) refresh();
  }, BEAT_MS);
}
