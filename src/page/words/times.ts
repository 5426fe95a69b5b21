import { locale, text } from "../language.ts";

const DAY_MS = 86_400_000;

/** "0:42", "4:10", "1:02:07". */
export function elapsedText(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const minutes = Math.floor(seconds / 60);
  const rest = String(seconds % 60).padStart(2, "0");
  if (minutes < 60) return `${minutes}:${rest}`;
  return `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, "0")}:${rest}`;
}

/** "8 s", "1 min 12 s", "2 h 5 min": how long something took, in whole seconds as beside the sessions. */
export function spanText(ms: number): string {
  const seconds = Math.max(1, Math.floor(ms / 1000));
  if (seconds < 60) return `${seconds} s`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return seconds % 60 === 0 ? `${minutes} min` : `${minutes} min ${seconds % 60} s`;
  return minutes % 60 === 0
    ? `${Math.floor(minutes / 60)} h`
    : `${Math.floor(minutes / 60)} h ${minutes % 60} min`;
}

/** When something was, as short as a list row allows: "6 min", "2 h", "ontem", "seg.", "12 dez.". */
export function agoText(at: number, now: number): string {
  const minutes = Math.floor((now - at) / 60_000);
  if (minutes < 1) return text("agora", "now");
  if (minutes < 60) return `${minutes} min`;
  if (startOfDay(now) === startOfDay(at)) return `${Math.floor(minutes / 60)} h`;
  return earlierDayText(at, now, { month: "short", year: "numeric" });
}

/** "ontem", "seg.", "12 dez."; `old` is the form of a day half a year ago and more. */
function earlierDayText(at: number, now: number, old: Intl.DateTimeFormatOptions): string {
  const days = Math.round((startOfDay(now) - startOfDay(at)) / DAY_MS);
  if (days === 1) return text("ontem", "yesterday");
  if (days < 7) return dateText(at, { weekday: "short" });
  const isThisYear = new Date(at).getFullYear() === new Date(now).getFullYear();
  return dateText(at, isThisYear || days < 183 ? { day: "numeric", month: "short" } : old);
}

/** The time of a request: with its day when that was not today. */
export function momentText(at: number, now: number): string {
  const time = dateText(at, { hour: "numeric", minute: "2-digit" });
  if (startOfDay(at) === startOfDay(now)) return time;
  return `${earlierDayText(at, now, { dateStyle: "medium" })}, ${time}`;
}

/** The time of something past or planned: "hoje às 15:00", "amanhã às 9:00", "seg., 12 jan. às 9:00". */
export function dayTimeText(at: number, now: number): string {
  const time = atTimeText(dateText(at, { hour: "numeric", minute: "2-digit" }));
  const days = Math.round((startOfDay(at) - startOfDay(now)) / DAY_MS);
  if (days === -1) return text(`ontem ${time}`, `yesterday ${time}`);
  if (days === 0) return text(`hoje ${time}`, `today ${time}`);
  if (days === 1) return text(`amanhã ${time}`, `tomorrow ${time}`);
  return `${dateText(at, { weekday: "short", day: "numeric", month: "short" })} ${time}`;
}

/** "às 9:00", but "à 1:00": one o'clock is singular in Portuguese. */
export function atTimeText(time: string): string {
  return text(`${/^0?1:/.test(time) ? "à" : "às"} ${time}`, `at ${time}`);
}

export function dateText(at: number, format: Intl.DateTimeFormatOptions): string {
  // Some services count in other units, and the whole conversation would be missing for one time that is no date.
  if (Number.isNaN(new Date(at).getTime())) return "?";
  return formatter(format).format(at).replace(/ de /g, " ");
}

/** Those made in the present minute: each has the time zone of its making, which changes when the person travels. */
let formatters = { minute: 0, made: new Map<string, Intl.DateTimeFormat>() };

/** Making one takes a hundred times as long as using it, and lists show hundreds of dates. */
function formatter(format: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const minute = Math.floor(Date.now() / 60_000);
  if (formatters.minute !== minute) formatters = { minute, made: new Map() };
  const key = JSON.stringify([locale(), format]);
  const made = formatters.made.get(key) ?? new Intl.DateTimeFormat(locale(), format);
  formatters.made.set(key, made);
  return made;
}

function startOfDay(at: number): number {
  return new Date(at).setHours(0, 0, 0, 0);
}
