/*
 * Checks the wording of durations and moments, in Portuguese and partly in English. The present is
 * passed in as a number, so the results do not depend on the day of the run; only the last test
 * replaces the clock, along with the time zone.
 */
import { expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { agoText, dayTimeText, elapsedText, momentText, spanText } from "./times.ts";

test("times are as short as their place allows", () => {
  expect([42_000, 250_000, 3_727_000].map(elapsedText)).toEqual(["0:42", "4:10", "1:02:07"]);
  expect([200, 8_400, 72_000, 7_500_000].map(spanText)).toEqual(["1 s", "8 s", "1 min 12 s", "2 h 5 min"]);
  setLanguage("pt-BR");
  const now = new Date(2026, 2, 11, 15, 0).getTime();
  const at = (...when: [number, number, number, number]) => agoText(new Date(...when).getTime(), now);
  expect([at(2026, 2, 11, 13), at(2026, 2, 10, 23), at(2026, 2, 9, 8)]).toEqual(["2 h", "ontem", "seg."]);
  // About three months back the day still counts and the year is left out; seven months back it is
  // the month and year.
  expect([at(2025, 11, 12, 8), at(2025, 7, 12, 8)]).toEqual(["12 dez.", "ago. 2025"]);
});

test("a request from just before midnight is yesterday's", () => {
  setLanguage("pt-BR");
  // One minute past midnight: 23:00 on the 10th is 61 minutes ago, but already belongs to
  // yesterday.
  const now = new Date(2026, 2, 11, 0, 1).getTime();
  const at = (day: number, hour: number) => momentText(new Date(2026, 2, day, hour, 0).getTime(), now);
  expect([at(11, 0), at(10, 23), at(9, 8)]).toEqual(["0:00", "ontem, 23:00", "seg., 8:00"]);
});

test("an old request tells its day too", () => {
  const now = new Date(2027, 0, 4, 12, 0).getTime();
  const at = (...when: [number, number, number, number]) => momentText(new Date(...when).getTime(), now);
  setLanguage("pt-BR");
  // December lies in another year than the present, yet is near enough to go without it; March is
  // not.
  expect([at(2026, 11, 12, 8), at(2026, 2, 9, 8)]).toEqual(["12 dez., 8:00", "9 mar. 2026, 8:00"]);
  setLanguage("en");
  // The space before AM is matched loosely, because formatters may put a narrow no-break space
  // there.
  expect(at(2026, 2, 9, 8)).toMatch(/^Mar 9, 2026, 8:00\sAM$/);
  // A service that counts in nanoseconds.
  expect(momentText(now * 1e6, now)).toBe("?, ?");
});

test("one o'clock is singular in Portuguese", () => {
  setLanguage("pt-BR");
  const now = new Date(2026, 2, 11, 0, 30).getTime();
  const at = (hour: number) => dayTimeText(new Date(2026, 2, 11, hour).getTime(), now);
  expect([at(1), at(11), at(13)]).toEqual(["hoje à 1:00", "hoje às 11:00", "hoje às 13:00"]);
});

test("a list of dates is formatted at once, and the next minute in the time zone of then", () => {
  vi.useFakeTimers({ now: Date.UTC(2026, 2, 11, 15, 0) });
  // Counts how often a formatter is built, which is slow compared with using one.
  const made = vi.spyOn(Intl, "DateTimeFormat");
  const at = Date.UTC(2026, 2, 11, 12, 0);
  const show = () => Array.from({ length: 200 }, () => momentText(at, Date.now())).at(-1);
  setLanguage("pt-BR");
  vi.stubEnv("TZ", "UTC");
  expect(show()).toBe("12:00");
  // All 200 texts shared one formatter.
  expect(made).toHaveBeenCalledTimes(1);
  vi.stubEnv("TZ", "America/Sao_Paulo");
  // The clock moves on a minute before the new zone is expected: 12:00 UTC is 9:00 in São Paulo.
  vi.advanceTimersByTime(60_000);
  expect(show()).toBe("9:00");
});
