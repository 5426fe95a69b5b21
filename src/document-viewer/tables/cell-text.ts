const DAY_MS = 86_400_000;
/** Day 0; one day early, since spreadsheets count a 29 February 1900 that did not exist. */
const DAY_ZERO = Date.UTC(1899, 11, 30);
const DAY_ZERO_1904 = Date.UTC(1904, 0, 1);
/** Longer formats are none that a spreadsheet program would accept. */
const MAX_FORMAT_CHARS = 1000;

/** Workbooks use few formats; the limit is for those that are made to fill the memory. */
const MAX_KEPT = 100;

/** Keeps what formats texts, since making that anew for each cell takes many times as long as using it. */
function kept<Options, Formatter>(make: (locale: string, options: Options) => Formatter) {
  const made = new Map<string, Formatter>();
  return (locale: string, options: Options): Formatter => {
    const key = JSON.stringify([locale, options]);
    const formatter = made.get(key) ?? make(locale, options);
    if (made.size >= MAX_KEPT) made.clear();
    made.set(key, formatter);
    return formatter;
  };
}

const numbers = kept((locale, options: Intl.NumberFormatOptions) => new Intl.NumberFormat(locale, options));
const dates = kept((locale, options: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(locale, options));

interface Book {
  startsIn1904: boolean;
  locale: string;
}

/** The displayed text of a cell with a number, date or truth value. */
export function cellText(raw: string, type: string, code: string, { startsIn1904, locale }: Book): string {
  const format = code.length > MAX_FORMAT_CHARS ? "" : code;
  if (type === "b") return raw === "1" ? "TRUE" : "FALSE";
  if (type === "e") return raw;
  const pattern = format.replace(/"[^"]*"|\[[^\]]*\]|\\.|_./g, "");
  const value = Number(raw);
  const [counted] = /\[[hms]+\]/i.exec(format) ?? [];
  if (type !== "d" && counted) return durationText(value, /s/i.test(counted + pattern));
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
  // Fractions such as "# ?/?" are shown with decimals.
  if (!digits || positive.includes("/"))
    return numbers(locale, { maximumFractionDigits: 10, useGrouping: false }).format(value);
  const [shape, fraction = ""] = digits;
  const text = numbers(locale, {
    style: pattern.includes("%") ? "percent" : "decimal",
    useGrouping: shape.includes(","),
    // Codes have as many digits as their format has zeros.
    minimumIntegerDigits: Math.min(21, Math.max(1, positive.split(".", 1)[0]?.match(/0/g)?.length ?? 0)),
    minimumFractionDigits: fraction.replaceAll("#", "").length,
    maximumFractionDigits: fraction.length,
  }).format(value);
  const currency = currencyOf(format);
  return currency ? `${currency} ${text}` : text;
}

/** "R$" in '"R$" 0.00' and in "[$R$-416] 0.00"; "[$-416]" only names a language. */
function currencyOf(format: string): string | undefined {
  const [, named] = /\[\$([^\]-]+)/.exec(format) ?? [];
  return named?.trim() ?? /R\$|[$€£¥]/.exec(format.replace(/\[[^\]]*\]/g, ""))?.[0];
}

/** Hours that go on counting after a day: "42:30". */
function durationText(days: number, hasSeconds: boolean): string {
  const seconds = Math.round((Math.abs(days) * DAY_MS) / 1000);
  const parts = [Math.trunc(seconds / 60) % 60, ...(hasSeconds ? [seconds % 60] : [])];
  const rest = parts.map((part) => `:${String(part).padStart(2, "0")}`).join("");
  return `${days < 0 ? "-" : ""}${Math.trunc(seconds / 3600)}${rest}`;
}

function dateText(date: Date, pattern: string, locale: string): string {
  const hasTime = /[hs]/i.test(pattern);
  return dates(locale, {
    timeZone: "UTC",
    ...((!hasTime || /[yd]/i.test(pattern)) && { dateStyle: "short" }),
    ...(hasTime && { timeStyle: /s/i.test(pattern) ? "medium" : "short" }),
  }).format(date);
}
