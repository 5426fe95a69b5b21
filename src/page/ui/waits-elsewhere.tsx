import { text } from "../language.ts";
import { useWorkbench, type Workbench } from "../store/workbench.ts";
import { Mark } from "./mark.tsx";

/** A mark at each link to the sessions, while one that is not visible waits for the person. */
export function WaitsElsewhere() {
  if (!waitsElsewhere(useWorkbench())) return null;
  return (
    <span class="waits-elsewhere" title={waitsText()}>
      <Mark state="waits" />
      <span class="hidden-text">{waitsText()}</span>
    </span>
  );
}

const waitsText = () => text("Uma sessão aguarda você", "A session is waiting for you");

function waitsElsewhere({ go, panes, sessions }: Workbench): boolean {
  const shown = panes.fit.value ? panes.sessions.value : [panes.focused.value];
  const isInSight = (sessionId: string) =>
    go.place.value.tab === "agent" && shown.some(({ id }) => id.value === sessionId);
  return sessions.now.value.sessions.some(({ id, state }) => state === "waiting" && !isInSight(id));
}
