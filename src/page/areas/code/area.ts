import { commands, mainArea } from "../../store/area.ts";
import type { Workbench } from "../../store/workbench.ts";
import { Code } from "./code.tsx";
import { CodeSidebar } from "./sidebar/sidebar.tsx";

export const code = mainArea({ tab: "agent", sidebar: CodeSidebar, main: Code });

export const codeCommands = commands({
  openSession: ({ go }, { sessionId }) => go.toSession(sessionId),
  newSession: ({ go }) => go.toNewSession(),
  chooseFolder,
  stepThread,
  find,
});

/** Searches the conversation in sight; a search that is open is begun again. */
function find({ go }: Workbench): void {
  const place = go.place.peek();
  if (place.tab !== "agent" || place.session.turns.peek().length === 0) return;
  place.session.search.value = { query: place.session.search.peek()?.query ?? "" };
  document.querySelector<HTMLInputElement>("[data-find]")?.select();
}

async function chooseFolder({ go, projects, sessions }: Workbench): Promise<void> {
  const folder = await projects.pick();
  if (!folder) return;
  projects.choose(sessions.draft(), folder);
  go.toNewSession();
}

/** To the session above or below in the list, newest first. */
function stepThread({ go, sessions }: Workbench, { forward }: { forward: boolean }): void {
  const place = go.place.peek();
  const list = sessions.list.peek();
  const current = place.tab === "agent" ? list.findIndex(({ id }) => id === place.session.id.peek()) : -1;
  const next = list[current + (forward ? 1 : -1)];
  if (next) go.toSession(next.id);
}
