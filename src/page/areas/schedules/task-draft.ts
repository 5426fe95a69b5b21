import type {
  ScheduledTask,
  ScheduledTaskInput,
  TaskSchedule,
} from "../../../shared/schedules/scheduled-tasks.ts";
import { systemTimezone } from "../../../shared/schedules/scheduled-tasks.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import { cutText } from "../../../shared/text/cut-text.ts";

const MINUTE_MS = 60_000;
const HOUR = 60;
/** Units for an interval, in minutes. */
export const UNITS = [1, 60, 1440] as const;
const MAX_NAME = 200;
const PROPOSED_LIMIT = "10";

/** A task in the form. Numbers are texts, since they may be incomplete while typing. */
export interface TaskDraft {
  /** The revision that the form is based on; absent for a new task. */
  revision?: number;
  name: string;
  prompt: string;
  projectPath: string | null;
  targetSessionId: string | null;
  model: string;
  permissionMode: PermissionMode;
  enabled: boolean;
  timezone: string;
  frequency: TaskSchedule["frequency"];
  /** "2026-03-02T09:00", in this computer's time. */
  day: string;
  /** "09:00", in the task's time zone. */
  time: string;
  /** The minute of the hour. */
  minute: string;
  weekday: number;
  every: string;
  unit: (typeof UNITS)[number];
  /** "" for no limit. */
  maxRuns: string;
  /** The limit was proposed with the interval and not entered by the person. */
  isLimitProposed?: true;
}

export type Change = (change: Partial<TaskDraft>) => void;

const two = (value: number) => String(value).padStart(2, "0");

/** An instant in the format of a date and time field. */
function dayField(instant: number): string {
  const date = new Date(instant);
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join("-");
  return `${day}T${two(date.getHours())}:${two(date.getMinutes())}`;
}

export function newDraft(
  { projectPath, permissionMode, prompt }: Pick<TaskDraft, "projectPath" | "permissionMode" | "prompt">,
  now = Date.now(),
): TaskDraft {
  return {
    ...{ name: "", prompt, projectPath, targetSessionId: null, model: "", permissionMode },
    ...{ enabled: true, timezone: systemTimezone(), frequency: "daily", time: "09:00", minute: "0" },
    day: dayField((Math.floor(now / (HOUR * MINUTE_MS)) + 2) * HOUR * MINUTE_MS),
    ...{ weekday: 1, every: "1", unit: HOUR, maxRuns: "" },
  };
}

export function draftOf(task: ScheduledTask, now = Date.now()): TaskDraft {
  const { schedule, maxRuns } = task;
  const draft: TaskDraft = {
    ...newDraft(task, now),
    ...{ revision: task.revision, model: task.model },
    // A name that was taken from the prompt changes with it.
    name: task.name === nameFrom(task.prompt) ? "" : task.name,
    ...{ targetSessionId: task.targetSessionId ?? null, enabled: task.enabled, timezone: task.timezone },
    frequency: schedule.frequency,
    maxRuns: maxRuns === undefined || schedule.frequency === "once" ? "" : String(maxRuns),
  };
  switch (schedule.frequency) {
    case "once":
      return { ...draft, day: dayField(schedule.runAt) };
    case "interval": {
      const unit = UNITS.findLast((size) => schedule.minutes % size === 0) ?? 1;
      return { ...draft, unit, every: String(schedule.minutes / unit) };
    }
    case "hourly":
      return { ...draft, minute: String(schedule.minute) };
    case "daily":
    case "weekly":
      return {
        ...draft,
        time: `${two(schedule.hour)}:${two(schedule.minute)}`,
        ...(schedule.frequency === "weekly" && { weekday: schedule.weekday }),
      };
  }
}

/**
 * The schedule described by the form. Details that the form does not show are taken from `previous`: seconds, and an
 * interval's starting point.
 */
export function scheduleOf(draft: TaskDraft, previous?: TaskSchedule, now = Date.now()): TaskSchedule {
  const [hour = Number.NaN, minute = Number.NaN] = draft.time.split(":").map(Number);
  switch (draft.frequency) {
    case "once": {
      const isSame = previous?.frequency === "once" && dayField(previous.runAt) === draft.day;
      return { frequency: "once", runAt: isSame ? previous.runAt : new Date(draft.day).getTime() };
    }
    case "interval": {
      const minutes = numberOf(draft.every) * draft.unit;
      const isSame = previous?.frequency === "interval" && previous.minutes === minutes;
      return { frequency: "interval", minutes, anchorAt: isSame ? previous.anchorAt : now };
    }
    case "hourly":
      return { frequency: "hourly", minute: numberOf(draft.minute) };
    case "daily":
      return { frequency: "daily", hour, minute };
    case "weekly":
      return { frequency: "weekly", hour, minute, weekday: draft.weekday };
  }
}

export function inputOf(draft: TaskDraft, known?: ScheduledTask): ScheduledTaskInput {
  const { prompt, projectPath, model, permissionMode, timezone, targetSessionId, revision } = draft;
  return {
    ...(known && revision !== undefined && { id: known.id, revision }),
    name: draft.name.trim() || nameFrom(prompt),
    ...{ prompt, projectPath, model, permissionMode, timezone },
    schedule: scheduleOf(draft, known?.schedule),
    enabled: draft.enabled && known?.completedAt === undefined,
    ...(draft.frequency !== "once" && draft.maxRuns !== "" && { maxRuns: numberOf(draft.maxRuns) }),
    ...(targetSessionId !== null && { targetSessionId }),
    ...(known?.ownerSessionId !== undefined && { ownerSessionId: known.ownerSessionId }),
  };
}

/** How often the task will still run, or undefined when it has no limit. */
export function runsLeft({ frequency, maxRuns }: TaskDraft, known?: ScheduledTask): number | undefined {
  const limit = numberOf(maxRuns);
  if (frequency === "once" || !(limit > 0)) return undefined;
  const done = (known?.maxRuns ?? 0) - (known?.remainingRuns ?? 0);
  return Math.max(0, limit - done);
}

/** The first line of the prompt, for a task without a name. */
export const nameFrom = (prompt: string) => cutText(prompt.trim().split("\n")[0] ?? "", MAX_NAME).trim();

const numberOf = (text: string) => (text.trim() === "" ? Number.NaN : Number(text));

/**
 * Changes the frequency. An interval gets a proposed limit, so that it does not run forever unnoticed; another
 * frequency removes it.
 */
export function withFrequency(draft: TaskDraft, frequency: TaskDraft["frequency"]): TaskDraft {
  const { isLimitProposed, ...kept } = draft;
  const maxRuns = isLimitProposed && draft.maxRuns === PROPOSED_LIMIT ? "" : draft.maxRuns;
  if (frequency !== "interval" || maxRuns !== "") return { ...kept, frequency, maxRuns };
  return { ...kept, frequency, maxRuns: PROPOSED_LIMIT, isLimitProposed: true };
}
