/*
 * Shows the runs of a task and works out two things about a run for other views as well: its mark
 * and the session it can link to. Both are looked up in the workbench's sessions at each drawing,
 * so a run's mark and link follow what happens to its session. RunList cuts the list and leaves
 * each row to Run.
 */
import { useState } from "preact/hooks";
import { isActiveScheduledRun, type ScheduledRun } from "../../../shared/schedules/scheduled-tasks.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Mark, type MarkState } from "../../ui/mark.tsx";
import { moreText } from "../../words/amounts.ts";
import { outcomeText, runTimeText, texts } from "./texts.ts";

const SHOWN_RUNS = 8;

/** The mark for a run; a successful one is marked until the person has seen it. */
export function useRunMark(run: ScheduledRun | undefined): MarkState {
  const { sessions } = useWorkbench();
  if (!run) return "idle";
  // Comes before the test for active runs, so a run that needs the person is shown as waiting even
  // if it also counts as active.
  if (run.status === "needs-attention") return "waits";
  if (isActiveScheduledRun(run)) return "runs";
  if (run.status === "failed" || run.status === "interrupted") return "failed";
  // Only a succeeded run can be marked as unseen. If its session isn't found here, it counts as
  // seen and gets "idle".
  const row = sessions.now.value.sessions.find(({ id }) => id === run.sessionId);
  return run.status === "succeeded" && row?.unseen ? "unseen" : "idle";
}

/** The id of the run's session, unless that was deleted. */
export function useKnownSession(run: ScheduledRun | undefined): string | undefined {
  const { sessions } = useWorkbench();
  // Archived sessions count as known, so their runs keep the link.
  const known = [...sessions.list.value, ...sessions.archived.value];
  return known.find(({ id }) => id === run?.sessionId)?.id;
}

/** The runs of a task, with links to their sessions. */
export function RunList({ runs }: { runs: readonly ScheduledRun[] }) {
  const [isWhole, setWhole] = useState(false);
  if (runs.length === 0) return null;
  // Of 20 runs 8 are shown and the button offers the other 12. Once pressed, it disappears, as
  // nothing is left to show.
  const shown = isWhole ? runs : runs.slice(0, SHOWN_RUNS);
  return (
    <>
      <h2>{texts.runs()}</h2>
      <ul class="brief runs-so-far">
        {shown.map((run) => (
          <Run key={run.id} run={run} />
        ))}
      </ul>
      {shown.length < runs.length && (
        <button type="button" class="button" onClick={() => setWhole(true)}>
          {moreText(runs.length - shown.length)}
        </button>
      )}
    </>
  );
}

function Run({ run }: { run: ScheduledRun }) {
  const { go } = useWorkbench();
  const sessionId = useKnownSession(run);
  const outcome = outcomeText(run);
  return (
    <li>
      <span class="run-time">
        <Mark state={useRunMark(run)} />
        {runTimeText(run.scheduledAt)}
      </span>
      <span class="cut dim" title={outcome}>
        {outcome}
      </span>
      <span class="actions">
        {sessionId !== undefined && (
          <button type="button" class="button" onClick={() => go.toSession(sessionId)}>
            {texts.openSession()}
          </button>
        )}
      </span>
    </li>
  );
}
