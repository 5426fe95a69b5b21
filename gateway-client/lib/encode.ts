interface Encoding {
  /** Each element of a list, or member of a record, becomes a pair of its own. */
  explode?: boolean;
  charEncoding?: "percent" | "none";
}

type FormEncoder = (name: string, value: unknown, encoding?: Encoding) => string | undefined;

const isAbsent = (value: unknown): value is null | undefined => value === null || value === undefined;

/** An encoder of the "form" style, name=value, in which the separator stands between the parts of one value. */
export function formEncoder(separator: string): FormEncoder {
  return (name, value, { explode: exploded = false, charEncoding = "none" } = {}) => {
    const encode = (text: unknown) => encodeChars(serializeValue(text), charEncoding);
    const pairs = exploded ? explode(name, value) : [[name, value] as const];
    if (pairs.every(([, part]) => isAbsent(part))) return undefined;
    return pairs
      .filter(([, part]) => !isAbsent(part))
      .map(
        ([key, part]) =>
          `${encode(key)}=${partsOf(part).map(encode).join(encodeChars(separator, charEncoding))}`,
      )
      .filter((pair) => pair !== "=")
      .join("&");
  };
}

/** The form encoder that every query parameter uses. */
export const encodeForm = formEncoder(",");

/** The query text for these parameters; absent ones add nothing. */
export function encodeFormQuery(parameters: Readonly<Record<string, unknown>>): string {
  return Object.entries(parameters)
    .map(([name, value]) => encodeForm(name, value, { explode: true, charEncoding: "percent" }))
    .filter(Boolean)
    .join("&");
}

/** One value of a path or a header. */
export function encodeSimple(value: unknown, { charEncoding = "none" }: Encoding = {}): string | undefined {
  if (isAbsent(value)) return undefined;
  return partsOf(value)
    .map((part) => encodeChars(serializeValue(part), charEncoding))
    .join(",");
}

/** The path with each `{name}` of its template replaced by an encoded value. */
export function fillPath(template: string, values: Readonly<Record<string, string>>): string {
  return template.replace(/\{(\w+)\}/g, (_, name: string) => values[name] ?? "");
}

/** A list gives a pair for each element, a record one for each member. */
function explode(name: string, value: unknown): (readonly [string, unknown])[] {
  if (Array.isArray(value)) return value.map((element) => [name, element]);
  return isPlainObject(value) ? Object.entries(value) : [[name, value]];
}

/** The single values inside a list or a record, in which names and values take turns. */
function partsOf(value: unknown): unknown[] {
  if (Array.isArray(value)) return value.filter((element) => !isAbsent(element));
  if (!isPlainObject(value)) return [value];
  return Object.entries(value).flatMap(([key, member]) => (isAbsent(member) ? [] : [key, member]));
}

function serializeValue(value: unknown): string {
  if (value instanceof Date) return value.toISOString();
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}

function encodeChars(text: string, charEncoding: "percent" | "none"): string {
  if (charEncoding === "none") return text;
  return encodeURIComponent(text).replace(
    /[!'()*]/g,
    (char) => `%${char.charCodeAt(0).toString(16).toUpperCase()}`,
  );
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}
