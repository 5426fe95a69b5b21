/*
 * Draws the schedules page: the list of tasks, or the form for one of them, depending on the page
 * part of the current place. Schedules watches the shared list while it is mounted, and the views
 * below read its signals. Each Row combines a task with its last run and offers the action that
 * fits both. Actions go to the host as requests; the rows don't change the list themselves but
 * wait until it has been read again.
 */
import { useEffect, useId, useState } from "preact/hooks";
import {
  isActiveScheduledRun,
  type ScheduledRun,
  type ScheduledTask,
} from "../../../shared/schedules/scheduled-tasks.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { minuteClock } from "../../ui/clock.ts";
import { Toggle } from "../../ui/forms/field.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { TaskRow } from "../../ui/forms/task-row.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { moreText } from "../../words/amounts.ts";
import { useKnownSession, useRunMark } from "./run-list.tsx";
import { lastRuns, type ScheduleList, scheduleList } from "./state.ts";
import { TaskForm } from "./task-form.tsx";
import { lastText, stateText, texts } from "./texts.ts";
import "./schedules.css";

/**
 * Takes the place of a task id in the page part of the place and opens an empty form.
 */
const NEW = "new";
/** The agent makes a task for each reminder, so hundreds of them may have ended. */
const SHOWN_ENDED = 20;

/** All scheduled tasks, or the open one. */
export function Schedules() {
  const { go, host } = useWorkbench();
  const list = scheduleList(host);
  // watch starts a read and returns the function that ends the watching, which the effect passes
  // on as its cleanup. Without that return the list would go on reading after the page is closed.
  useEffect(() => list.watch(), [list]);
  const place = go.place.value;
  const page = place.tab === "schedules" ? place.page : undefined;
  const tasks = list.tasks.value;
  // An id that matches no task, such as that of a deleted one, leaves this undefined, and the list
  // appears instead of a form. The same goes for the time before the tasks are read.
  const opened = tasks?.find(({ id }) => id === page);
  return (
    <div class="form schedules" data-region>
      {tasks && (opened || page === NEW) ? (
        <TaskForm key={page} list={list} {...(opened && { known: opened })} />
      ) : (
        <Tasks list={list} />
      )}
    </div>
  );
}

function Tasks({ list }: { list: ScheduleList }) {
  const { go } = useWorkbench();
  const tasks = list.tasks.value;
  const problem = list.problem.value;
  // Computed once here and looked up by task id in each row. A task that never ran has no entry.
  const last = lastRuns(list.runs.value);
  const [areAllShown, showAll] = useState(false);
  // Being over is decided by completedAt and not by enabled, so a paused task stays in the upper
  // list.
  const isDone = ({ completedAt }: ScheduledTask) => completedAt !== undefined;
  // The latest to end comes first. The filter has already left out tasks without completedAt; the
  // zeros only satisfy the type.
  const ended = (tasks ?? [])
    .filter(isDone)
    .toSorted((one, other) => (other.completedAt ?? 0) - (one.completedAt ?? 0));
  // With 50 ended tasks, 20 are shown and the button offers 30 more.
  const latest = areAllShown ? ended : ended.slice(0, SHOWN_ENDED);
  const rows = (shown: readonly ScheduledTask[]) => (
    <ul>
      {shown.map((task) => (
        <Row key={task.id} task={task} last={last.get(task.id)} />
      ))}
    </ul>
  );
  return (
    <>
      <PageTop title={texts.title()}>
        {tasks && (
          <button type="button" class="button main" onClick={() => go.toTab("schedules", NEW)}>
            <Icon name="plus" />
            {texts.add()}
          </button>
        )}
      </PageTop>
      <p class="dim lead">{tasks?.length === 0 ? texts.empty() : texts.intro()}</p>
      <Failure message={problem && `${problem} ${texts.isStopped(list.isPassing.value)}`} />
      {tasks && rows(tasks.filter((task) => !isDone(task)))}
      {ended.length > 0 && (
        <>
          <h2>{texts.done()}</h2>
          {rows(latest)}
          {latest.length < ended.length && (
            <div class="actions">
              <button type="button" class="button" onClick={() => showAll(true)}>
                {moreText(ended.length - latest.length)}
              </button>
            </div>
          )}
        </>
      )}
    </>
  );
}

function Row({ task, last }: { task: ScheduledTask; last: ScheduledRun | undefined }) {
  const { go, host } = useWorkbench();
  const { run, problem } = useAction();
  const label = useId();
  // A skipped last run would give "idle" here, which is why isMissed may replace the mark below.
  // The hook is still called at each drawing, as hooks must be.
  const mark = useRunMark(last);
  const { id, revision, name, enabled, completedAt } = task;
  // A task that is over and was skipped or never ran: nothing else would point to it.
  const isMissed = completedAt !== undefined && (!last || last.status === "skipped");
  return (
    <>
      <TaskRow
        name={name}
        id={label}
        mark={isMissed ? "failed" : mark}
        state={
          <>
            {stateText(task, minuteClock.value)} ·{" "}
            {!last && isMissed ? texts.missed() : <LastRun run={last} />}
          </>
        }
        isOff={!enabled}
      >
        <NextStep task={task} last={last} run={run} />
        {completedAt === undefined && (
          <Toggle
            labelledBy={label}
            isOn={enabled}
            turn={(isOn) =>
              void run(() => host.request("app/schedules/setEnabled", { id, revision, enabled: isOn }))
            }
          />
        )}
        <IconButton icon="right" name={texts.openNamed(name)} press={() => go.toTab("schedules", id)} />
      </TaskRow>
      <Failure message={problem} />
    </>
  );
}

/** The outcome of the last run, with a link to its session if that exists. */
function LastRun({ run }: { run: ScheduledRun | undefined }) {
  const { go } = useWorkbench();
  const sessionId = useKnownSession(run);
  // Reading the clock's value here makes the words follow it, so a relative time doesn't stand
  // still while the page is open.
  const words = lastText(run, minuteClock.value);
  if (sessionId === undefined) return <>{words}</>;
  return (
    <button
      type="button"
      class="last-run"
      title={texts.openSession()}
      onClick={() => go.toSession(sessionId)}
    >
      {words}
    </button>
  );
}

/**
 * The run function comes from the row's own useAction, so a failed request is reported under that
 * row. It is not a scheduled run; that is last.
 */
interface NextStepProps {
  task: ScheduledTask;
  last: ScheduledRun | undefined;
  run: (act: () => Promise<unknown>) => Promise<boolean>;
}

/** The action that fits a task's state. */
function NextStep({ task: { id, revision }, last, run }: NextStepProps) {
  const { go, host } = useWorkbench();
  const sessionId = last?.sessionId;
  // Tested before the active runs, so that a waiting run leads to its session instead of offering
  // to stop it. Without a session to open, it goes on to the cases below.
  if (last?.status === "needs-attention" && sessionId) {
    return (
      <button type="button" class="button quiet" onClick={() => go.toSession(sessionId)}>
        {texts.answer()}
      </button>
    );
  }
  // Stops this one run, by the run's id and not the task's. The schedule itself is not touched.
  if (last && isActiveScheduledRun(last)) {
    return (
      <button
        type="button"
        class="button"
        onClick={() => void run(() => host.request("app/schedules/cancelRun", { id: last.id }))}
      >
        {texts.stop()}
      </button>
    );
  }
  // Everything else can be started by hand, also a paused or ended task, as neither is tested
  // here.
  return (
    <button
      type="button"
      class="button"
      onClick={() => void run(() => host.request("app/schedules/runNow", { id, revision }))}
    >
      {texts.runNow()}
    </button>
  );
}
