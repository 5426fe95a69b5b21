/*
 * Registers the agent tab with its sidebar and main view, and maps command names to what they do
 * there. The handlers receive the workbench and, where needed, arguments; they change the place,
 * the panes or the draft session and leave drawing to the views. They read signals with peek(), so
 * running a command subscribes nobody to them.
 */
import { isElsewhere } from "../../../shared/places/place.ts";
import { commands, mainArea } from "../../store/area.ts";
import { placeAreaOf, type Workbench } from "../../store/workbench.ts";
import { focusedPane, focusPane } from "../../ui/keyboard/regions.ts";
import { closePane, cyclePane } from "./close-pane.tsx";
import { Code } from "./code.tsx";
import { CodeSidebar } from "./sidebar/sidebar.tsx";

export const code = mainArea({ tab: "agent", sidebar: CodeSidebar, main: Code });

export const codeCommands = commands({
  openSession: ({ go }, { sessionId }) => go.toSession(sessionId),
  newSession: (workbench) => {
    const { go, projects, sessions } = workbench;
    // A problem left from an earlier attempt must not greet the person who starts afresh.
    sessions.draft().problem.value = null;
    const place = go.place.peek();
    // The draft takes over the open session's project only if a session can begin in that folder.
    // This is decided before toNewSession leaves the place it depends on.
    if (place.tab === "agent" && canBeginIn(workbench, place.session.folder.peek())) {
      projects.stayWith(place.session, sessions.draft());
    }
    go.toNewSession();
    focusPane(sessions.draft().draftId);
  },
  chooseFolder,
  stepThread,
  find,
  paneCount: ({ go, panes }, { count }) => {
    go.toTab("agent");
    panes.setCount(count);
  },
  cyclePane,
  closePane: (workbench) => closePane(workbench, workbench.panes.focused.peek()),
});

/** False for a host that was forgotten, and for the cloud once it is switched off. */
const canBeginIn = (workbench: Workbench, folder: string) =>
  !isElsewhere(folder) || placeAreaOf(workbench, folder) !== undefined;

/** Searches the visible conversation, or all if there is none; an open search starts again. */
function find({ carryOut, go }: Workbench): void {
  const place = go.place.peek();
  if (place.tab !== "agent" || place.session.turns.peek().length === 0) {
    carryOut({ kind: "palette" });
    return;
  }
  // A new object is assigned even if the query is the same, so the signal counts as changed and
  // the search runs again.
  place.session.search.value = { query: place.session.search.peek()?.query ?? "" };
  focusedPane().querySelector<HTMLInputElement>("[data-find]")?.select();
}

async function chooseFolder({ go, projects, sessions }: Workbench): Promise<void> {
  const folder = await projects.pick();
  // Without a chosen folder, the draft and the place stay as they are.
  if (!folder) return;
  projects.choose(sessions.draft(), folder);
  go.toNewSession();
}

/** Goes to the next session above or below in the list, newest first. */
function stepThread({ go, sessions }: Workbench, { forward }: { forward: boolean }): void {
  const place = go.place.peek();
  if (place.tab === "chat") return;
  const list = sessions.list.peek();
  const current = place.tab === "agent" ? list.findIndex(({ id }) => id === place.session.id.peek()) : -1;
  // If no listed session is open, current is -1: forward gives entry 0, backward gives entry -2,
  // which is undefined, so nothing happens. The ends of the list stop in the same way.
  const next = list[current + (forward ? 1 : -1)];
  if (next) go.toSession(next.id);
}
