// A local time is written here as if it were UTC: the instant plus the zone's offset.

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
const WEEK_DAYS = 7;
const MAX_INSTANT = 8_640_000_000_000_000;

interface DayTime {
  hour: number;
  minute: number;
  /** 0 is Sunday; absent: every day. */
  weekday?: number;
}

/** The next time that clocks in the zone show this minute of an hour. */
export function nextHourTime(timezone: string, minute: number, now: number): number {
  const before = offsetAt(timezone, now);
  const next = firstMinute(minute, before, now);
  const after = offsetAt(timezone, next);
  if (after === before) return next;
  // The clocks may change in between, in some places by half an hour.
  let changed = firstMinute(minute, after, now);
  while (offsetAt(timezone, changed) !== after) changed += HOUR_MS;
  return changed;
}

function firstMinute(minute: number, offset: number, now: number): number {
  const local = now + offset;
  const sameHour = Math.floor(local / HOUR_MS) * HOUR_MS + minute * MINUTE_MS;
  return (sameHour > local ? sameHour : sameHour + HOUR_MS) - offset;
}

/** The next time that clocks in the zone show this time of a day. */
export function nextDayTime(timezone: string, { hour, minute, weekday }: DayTime, now: number): number {
  const today = Math.floor((now + offsetAt(timezone, now)) / DAY_MS);
  // Start a day early: a change of the clocks can put a day's time on either side of now.
  for (let day = today - 1; ; day++) {
    if (weekday !== undefined && weekdayOf(day) !== weekday) continue;
    const next = instantOf(timezone, day * DAY_MS + hour * HOUR_MS + minute * MINUTE_MS);
    if (next > now) return next;
  }
}

/** Days are counted from 1 January 1970, a Thursday. */
const weekdayOf = (day: number) => (((day + 4) % WEEK_DAYS) + WEEK_DAYS) % WEEK_DAYS;

/** The first instant with this local time. A time that the clocks skip comes as much later as they skip. */
function instantOf(timezone: string, local: number): number {
  const before = offsetAt(timezone, local - DAY_MS);
  const after = offsetAt(timezone, local + DAY_MS);
  const fits = (offset: number) => offsetAt(timezone, local - offset) === offset;
  return local - (fits(before) || !fits(after) ? before : after);
}

/** By how much the zone's clocks are ahead of UTC at this instant. */
function offsetAt(timezone: string, instant: number): number {
  const within = Math.min(MAX_INSTANT, Math.max(-MAX_INSTANT, instant));
  const parts = zoneFormat(timezone).formatToParts(within);
  const name = parts.find(({ type }) => type === "timeZoneName")?.value ?? "";
  const [, sign, hours = 0, minutes = 0, seconds = 0] = /([+-])(\d+):?(\d+)?:?(\d+)?/.exec(name) ?? [];
  const ahead = Number(hours) * HOUR_MS + Number(minutes) * MINUTE_MS + Number(seconds) * 1000;
  return sign === "-" ? -ahead : ahead;
}

const formats = new Map<string, Intl.DateTimeFormat>();

/** Formats the zone's offset. Kept, since it is slow to make; fails for a zone that the system does not know. */
export function zoneFormat(timezone: string): Intl.DateTimeFormat {
  const known = formats.get(timezone);
  if (known) return known;
  const format = new Intl.DateTimeFormat("en", { timeZone: timezone, timeZoneName: "longOffset" });
  formats.set(timezone, format);
  return format;
}
