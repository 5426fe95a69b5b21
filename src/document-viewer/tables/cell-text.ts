const DAY_MS = 86_400_000;
/** Day 0; one day early, since spreadsheets count a 29 February 1900 that did not exist. */
const DAY_ZERO = Date.UTC(1899, 11, 30);
const DAY_ZERO_1904 = Date.UTC(1904, 0, 1);

interface Book {
  startsIn1904: boolean;
  locale: string;
}

/** The displayed text of a cell with a number, date or truth value. */
export function cellText(raw: string, type: string, format: string, { startsIn1904, locale }: Book): string {
  if (type === "b") return raw === "1" ? "TRUE" : "FALSE";
  if (type === "e") return raw;
  const pattern = format.replace(/"[^"]*"|\[[^\]]*\]|\\.|_./g, "");
  const value = Number(raw);
  if (type !== "d" && !/[ymdhs]/i.test(pattern)) return numberText(value, pattern, format, locale);
  const date =
    type === "d"
      ? new Date(raw)
      : new Date(Math.round((startsIn1904 ? DAY_ZERO_1904 : DAY_ZERO) + value * DAY_MS));
  return Number.isNaN(date.getTime()) ? raw : dateText(date, pattern, locale);
}

function numberText(value: number, pattern: string, format: string, locale: string): string {
  const [positive = "", negative] = pattern.split(";");
  const digits = /[#0][#0,]*(?:\.([#0]+))?/.exec((value < 0 && negative) || positive);
  if (!digits) return value.toLocaleString(locale, { maximumFractionDigits: 10, useGrouping: false });
  const [shape, fraction = ""] = digits;
  const text = value.toLocaleString(locale, {
    style: pattern.includes("%") ? "percent" : "decimal",
    useGrouping: shape.includes(","),
    minimumFractionDigits: fraction.replaceAll("#", "").length,
    maximumFractionDigits: fraction.length,
  });
  const currency = /(R\$|[$€£¥])/.exec(format)?.[1];
  return currency ? `${currency} ${text}` : text;
}

function dateText(date: Date, pattern: string, locale: string): string {
  const hasTime = /[hs]/i.test(pattern);
  return date.toLocaleString(locale, {
    timeZone: "UTC",
    ...((!hasTime || /[yd]/i.test(pattern)) && { dateStyle: "short" }),
    ...(hasTime && { timeStyle: "short" }),
  });
}
