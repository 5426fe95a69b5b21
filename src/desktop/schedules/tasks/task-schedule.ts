/*
 * Checks schedules and time zones from outside and finds the times at which they occur.
 * `validateSchedule` reduces a value to the fields of its frequency and derives the cron text.
 * `nextRunAt` validates, lets `occurrenceAfter` compute a candidate and accepts it only if it is
 * later than `now` and within the range of dates. `previewRuns` repeats that, starting each search
 * from the time found before.
 */
import { t } from "../../../shared/language/ui-language.ts";
import {
  MAX_SCHEDULE_INTERVAL_MINUTES,
  type TaskSchedule,
} from "../../../shared/schedules/scheduled-tasks.ts";
import { asRecord } from "../../../shared/text/json-values.ts";
import { nextDayTime, nextHourTime, zoneFormat } from "./local-times.ts";

/** The last instant that a date can hold. */
const MAX_INSTANT = 8_640_000_000_000_000;
const MAX_TIMEZONE = 100;
const MAX_PREVIEWS = 10;
const MINUTE_MS = 60_000;

interface ValidSchedule {
  schedule: TaskSchedule;
  /** Derived from the schedule; "" where no such expression tells it. */
  cron: string;
  timezone: string;
}

/**
 * `Number.isInteger` is false for anything but a number and converts nothing, so "5", NaN and 1.5
 * all fail.
 */
export const isWhole = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
/**
 * Instants before 1970 are negative and do not pass.
 */
export const isInstant = (value: unknown): value is number => isWhole(value, 0, MAX_INSTANT);

/** The trimmed name of a time zone that the system knows. */
export function validateTimezone(value: unknown): string {
  // The length is measured before trimming, so outer spaces count. A value that is not a text
  // becomes "" and gets the same error as a blank one.
  const name = typeof value === "string" && value.length <= MAX_TIMEZONE ? value.trim() : "";
  // Some systems accept an offset such as "+03:00" as a zone, but a fixed offset knows no change
  // of the clocks.
  if (name === "" || /^[+-]/.test(name)) {
    throw new Error(t("Escolha um fuso horário válido.", "Choose a valid timezone."));
  }
  try {
    // Called for its error: making the format throws for an unknown zone. A format that is made
    // stays in the cache for later use.
    zoneFormat(name);
    return name;
  } catch {
    throw new Error(t("Escolha um fuso horário IANA válido.", "Choose a valid IANA timezone."));
  }
}

/** A schedule from outside, with the fields of its shape alone. */
export function validateSchedule(value: unknown, zone: unknown): ValidSchedule {
  const timezone = validateTimezone(zone);
  const given = asRecord(value);
  if (!given) throw new Error(t("Escolha um agendamento válido.", "Choose a valid schedule."));
  const { frequency, runAt, minutes, anchorAt, minute, hour, weekday } = given;
  if (frequency === "once") {
    if (isInstant(runAt)) return { schedule: { frequency, runAt }, cron: "", timezone };
    throw new Error(t("Horário de execução inválido.", "Invalid run time."));
  }
  if (frequency === "interval") {
    if (isWhole(minutes, 1, MAX_SCHEDULE_INTERVAL_MINUTES) && isInstant(anchorAt)) {
      return { schedule: { frequency, minutes, anchorAt }, cron: "", timezone };
    }
    throw new Error(t("Intervalo de execução inválido.", "Invalid run interval."));
  }
  // All frequencies from here on need a minute, so an unknown one without a minute is refused for
  // the minute first.
  if (!isWhole(minute, 0, 59)) {
    throw new Error(t("O minuto deve estar entre 0 e 59.", "Minute must be between 0 and 59."));
  }
  if (frequency === "hourly") return { schedule: { frequency, minute }, cron: `${minute} * * * *`, timezone };
  if ((frequency !== "daily" && frequency !== "weekly") || !isWhole(hour, 0, 23)) {
    throw new Error(t("Escolha uma frequência e uma hora válidas.", "Choose a valid frequency and hour."));
  }
  if (frequency === "daily") {
    return { schedule: { frequency, minute, hour }, cron: `${minute} ${hour} * * *`, timezone };
  }
  // The range also keeps `nextDayTime` from searching forever: no day would ever match a weekday
  // of 7.
  if (!isWhole(weekday, 0, 6)) {
    throw new Error(t("Escolha um dia da semana válido.", "Choose a valid weekday."));
  }
  return {
    schedule: { frequency, minute, hour, weekday },
    cron: `${minute} ${hour} * * ${weekday}`,
    timezone,
  };
}

/** The first occurrence after `now`, or null when there is none any more. */
export function nextRunAt(value: unknown, zone: unknown, now = Date.now()): number | null {
  // Written as a negation so that NaN, for which every comparison is false, is refused too.
  if (!(Math.abs(now) <= MAX_INSTANT)) {
    throw new Error(t("Horário de referência inválido.", "Invalid reference time."));
  }
  const { schedule, timezone } = validateSchedule(value, zone);
  const next = occurrenceAfter(schedule, timezone, now);
  // A single time comes back from `occurrenceAfter` even when it is past, and an interval can step
  // beyond the last date; both become null here.
  return next > now && next <= MAX_INSTANT ? next : null;
}

export function previewRuns(value: unknown, zone: unknown, now = Date.now(), count = 3): number[] {
  if (!isWhole(count, 1, MAX_PREVIEWS)) {
    throw new Error(t("Quantidade de prévias inválida.", "Invalid preview count."));
  }
  const { schedule, timezone } = validateSchedule(value, zone);
  const runs: number[] = [];
  let next = nextRunAt(schedule, timezone, now);
  // Ends early when the times run out. Run limits and times already used play no part in a
  // preview.
  while (next !== null && runs.length < count) {
    runs.push(next);
    next = nextRunAt(schedule, timezone, next);
  }
  return runs;
}

function occurrenceAfter(schedule: TaskSchedule, timezone: string, now: number): number {
  switch (schedule.frequency) {
    case "once":
      return schedule.runAt;
    case "interval": {
      const { anchorAt, minutes } = schedule;
      const step = minutes * MINUTE_MS;
      // With an anchor at 09:00 and 15 minutes, 09:40 gives 2 whole steps, plus one: 09:45. At
      // 09:45 exactly it gives 10:00, so the result is always later than `now`. Counting from the
      // anchor keeps late calls from shifting the grid.
      return anchorAt > now ? anchorAt : anchorAt + (Math.floor((now - anchorAt) / step) + 1) * step;
    }
    case "hourly":
      return nextHourTime(timezone, schedule.minute, now);
    case "daily":
    case "weekly":
      // A daily schedule has no `weekday` after validation, which `nextDayTime` takes as every
      // day.
      return nextDayTime(timezone, schedule, now);
  }
}
