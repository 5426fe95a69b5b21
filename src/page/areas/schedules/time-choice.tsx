/*
 * Shows the fields that decide when a task runs, and under them a preview of its next times. The
 * chosen frequency determines which inputs appear, and each input writes its raw text into the
 * draft through the change function it was given. The preview turns the draft into a schedule and,
 * once its numbers are complete, asks the host for the coming runs, cut to the number still
 * allowed. The times that come back are also compared with the other tasks, to warn of one that
 * starts at the same moment in the same folder.
 */
import type { TargetedEvent } from "preact";
import { useEffect, useState } from "preact/hooks";
import {
  MAX_SCHEDULE_RUNS,
  type ScheduledTask,
  systemTimezone,
} from "../../../shared/schedules/scheduled-tasks.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Field, Pick } from "../../ui/forms/field.tsx";
import { ChoiceMenu } from "../../ui/surfaces/popup.tsx";
import { scheduleList } from "./state.ts";
import { type Change, runsLeft, scheduleOf, type TaskDraft, UNITS, withFrequency } from "./task-draft.ts";
import { texts } from "./texts.ts";

/**
 * Sets the order of the choices. The literal types let each value serve as a key for its label.
 */
const FREQUENCIES = ["once", "interval", "hourly", "daily", "weekly"] as const;
/**
 * Starts the week on Monday; Sunday keeps its number 0 but comes last.
 */
const WEEKDAYS = [1, 2, 3, 4, 5, 6, 0];

interface TimeProps {
  draft: TaskDraft;
  change: Change;
  known?: ScheduledTask;
}

/** The fields for a task's schedule, with its next times. */
export function TimeChoice({ draft, change, known }: TimeProps) {
  const { frequency, timezone } = draft;
  // The saved zone, the chosen one and this computer's, without duplicates. The saved one stays on
  // offer after another is chosen, so the person can go back. If all are equal, the menu is not
  // shown.
  const zones = [...new Set([known?.timezone ?? timezone, timezone, systemTimezone()])];
  // The zone matters wherever a clock is read. That includes hourly runs, because some zones
  // differ by half an hour, which moves the minute.
  const isOfDay = frequency === "hourly" || frequency === "daily" || frequency === "weekly";
  return (
    <>
      <Field label={texts.repeats()}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={FREQUENCIES.map((value) => [value, texts.frequencies[value]()] as const)}
            chosen={frequency}
            choose={(chosen) => change(withFrequency(draft, chosen))}
          />
        )}
      </Field>
      <Times draft={draft} change={change} />
      {frequency !== "once" && (
        <Field label={texts.times()}>
          {(id) => (
            <input
              class="text-field amount"
              type="number"
              min={1}
              max={MAX_SCHEDULE_RUNS}
              required={frequency === "interval"}
              aria-labelledby={id}
              placeholder={texts.noLimit()}
              value={draft.maxRuns}
              onInput={(event) => change({ maxRuns: event.currentTarget.value })}
            />
          )}
        </Field>
      )}
      {isOfDay && zones.length > 1 && (
        <Field label={texts.zone()}>
          {() => (
            <ChoiceMenu
              name={texts.zone()}
              class="quiet"
              choices={zones.map((zone) => ({ value: zone, label: zone.replaceAll("_", " ") }))}
              chosen={timezone}
              choose={(zone) => change({ timezone: zone })}
            />
          )}
        </Field>
      )}
      <Preview draft={draft} {...(known && { known })} />
    </>
  );
}

/** The fields for each frequency. */
function Times({ draft, change }: Pick<TimeProps, "draft" | "change">) {
  // What the inputs have in common. One key both reads the draft and names the field to change, so
  // the two cannot drift apart.
  const field = (id: string, key: "day" | "time" | "minute" | "every") => ({
    ...{ required: true, "aria-labelledby": id, value: draft[key] },
    // The text is stored as typed, even if empty; it becomes a number only when a schedule is made
    // from it.
    onInput: (event: TargetedEvent<HTMLInputElement>) => change({ [key]: event.currentTarget.value }),
  });
  switch (draft.frequency) {
    case "once":
      return (
        <Field label={texts.dayAndTime()}>
          {(id) => (
            // Without a limit, the year takes six digits, and with them those of the hour that is typed next.
            <input
              {...{ class: "text-field amount", type: "datetime-local", max: "9999-12-31T23:59" }}
              {...field(id, "day")}
            />
          )}
        </Field>
      );
    // The amount and its unit are stored apart and multiplied later: "2" with the unit 60 makes
    // 120 minutes.
    case "interval":
      return (
        <Field label={texts.every()}>
          {(id) => (
            <span class="actions">
              <input class="text-field amount" type="number" min={1} {...field(id, "every")} />
              <ChoiceMenu
                name={texts.unit()}
                class="quiet"
                choices={UNITS.map((unit) => ({ value: unit, label: texts.units[unit]() }))}
                chosen={draft.unit}
                choose={(unit) => change({ unit })}
              />
            </span>
          )}
        </Field>
      );
    case "hourly":
      return (
        <Field label={texts.minute()}>
          {(id) => (
            <input class="text-field amount" type="number" min={0} max={59} {...field(id, "minute")} />
          )}
        </Field>
      );
    // Both need a time of day; a weekly task also needs its day.
    case "daily":
    case "weekly":
      return (
        <>
          {draft.frequency === "weekly" && (
            <Field label={texts.weekday()}>
              {() => (
                <ChoiceMenu
                  name={texts.weekday()}
                  class="quiet"
                  choices={WEEKDAYS.map((day) => ({ value: day, label: texts.weekdayName(day) }))}
                  chosen={draft.weekday}
                  choose={(weekday) => change({ weekday })}
                />
              )}
            </Field>
          )}
          <Field label={texts.time()}>
            {(id) => <input class="text-field amount" type="time" {...field(id, "time")} />}
          </Field>
        </>
      );
  }
}

/** The host computes the next times, since it also runs the tasks. */
function Preview({ draft, known }: Pick<TimeProps, "draft" | "known">) {
  const { host } = useWorkbench();
  // The times are kept next to the words for the comparison with other tasks. An error or an empty
  // result sets words alone, which also ends an earlier warning.
  const [{ words, runs }, show] = useState<{ words: string; runs?: readonly number[] }>({ words: "" });
  const { timezone, projectPath } = draft;
  // The saved schedule is passed along, so an unchanged interval keeps its starting point and
  // previews the times it really has.
  const scheduleFrom = (now?: number) => scheduleOf(draft, known?.schedule, now);
  // Compared with a fixed time, since a new interval counts from now and would change at every moment.
  const written = scheduleFrom(0);
  // An empty or unfinished number arrives as NaN. The frequency is a text, which this test never
  // takes for NaN.
  const isWritten = !Object.values(written).some(Number.isNaN);
  // Undefined stands for no limit, and the cut below then keeps all times.
  const left = runsLeft(draft, known);
  // The schedule is a new object at each render, so the dependencies hold its JSON text. Otherwise
  // every render would send a request, and every answer would cause a render.
  useEffect(() => {
    // Belongs to this one request. An answer that arrives after the draft has changed must not
    // replace the words for the newer schedule.
    let isCurrent = true;
    const tell: typeof show = (next) => {
      if (isCurrent) show(next);
    };
    if (!isWritten) tell({ words: "" });
    else {
      // Without an argument, a new interval counts from the real current time, not from the fixed
      // one used for comparing.
      host.request("app/schedules/preview", { schedule: scheduleFrom(), timezone }).then(
        (answer) => {
          // If the host names 5 times but 2 runs are left, only the first 2 are shown.
          const runs = answer.runs.slice(0, left);
          const [first, ...rest] = runs;
          // No time remains for one of two reasons: a limit of runs that is used up, where the cut
          // left nothing, or a schedule without a future time.
          if (first === undefined) tell({ words: left === 0 ? texts.isUsedUp() : texts.isOver() });
          else tell({ runs, words: rest.length === 0 ? texts.nextOne(first) : texts.next(runs) });
        },
        (error) => tell({ words: errorMessage(error) }),
      );
    }
    // Runs before the next request and when the preview disappears.
    return () => {
      isCurrent = false;
    };
  }, [host, timezone, JSON.stringify(written), left]);
  // Two tasks never work in the same folder at the same time, so a conflict is shown.
  const rival = scheduleList(host).tasks.value?.find(
    (task) =>
      task.id !== known?.id &&
      task.projectPath !== null &&
      task.projectPath === projectPath &&
      runs?.some((at) => at === task.nextRunAt),
  );
  return (
    <p class="dim preview-times" role="status">
      {words} {rival && texts.sameTime(rival.name)}
    </p>
  );
}
