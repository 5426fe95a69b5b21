/**
 * Wire models: one definition for each JSON shape of the gateway's API, from which the static type and both
 * conversions follow. A definition names the keys of the wire; a value carries them in lower camel case.
 */

export interface Issue {
  /** Keys and list positions that lead to the refused value. */
  path: (string | number)[];
  message: string;
}

/** Which way a conversion runs. */
export const INBOUND = 0;
export const OUTBOUND = 1;
export type Direction = typeof INBOUND | typeof OUTBOUND;

/** What one conversion carries along: its direction, what it found wrong, and how deep it stands in a model inside itself. */
export interface Conversion {
  readonly direction: Direction;
  readonly issues: Issue[];
  depth: number;
}

export const INVALID = Symbol("invalid");

/** Models that contain themselves are followed this far: an answer must not exhaust the stack. */
const DEEPEST = 200;

/** The failure of a conversion: every refused place with its reason, never the refused value itself. */
export class ConversionError extends Error {
  readonly issues: readonly Issue[];

  constructor(issues: readonly Issue[]) {
    super(describeIssues(issues));
    this.name = "ConversionError";
    this.issues = issues;
  }
}

const SHOWN_ISSUES = 20;

/** The issues as lines of text, the first twenty of them. */
export function describeIssues(issues: readonly Issue[]): string {
  const lines = issues
    .slice(0, SHOWN_ISSUES)
    .map(({ path, message }) => `${path.join(".") || "(value)"}: ${message}`);
  if (issues.length > SHOWN_ISSUES) lines.push(`and ${issues.length - SHOWN_ISSUES} more`);
  return lines.join("\n");
}

export type Parsed<T> = { ok: true; value: T } | { ok: false; error: ConversionError };

/** `Value` is what a conversion from the wire gives; `Input` is what a caller may pass to send. */
export abstract class Schema<Value = unknown, Input = Value> {
  declare readonly $value: Value;
  declare readonly $input: Input;

  /** Gives the converted value, or `INVALID` after noting why. An absent key comes as undefined; undefined is not written. */
  abstract convert(input: unknown, run: Conversion): unknown;

  /** The only inputs that can pass, where they are a few constants. */
  get constants(): ReadonlySet<unknown> | undefined {
    return undefined;
  }

  /** Converts a JSON value of the gateway into the client's value. */
  read(wire: unknown): Parsed<Value> {
    return convert(this, wire, INBOUND) as Parsed<Value>;
  }

  /** Converts the client's value into the JSON value to send. */
  write(value: Input): Parsed<unknown> {
    return convert(this, value, OUTBOUND);
  }
}

export type ValueOf<S> = S extends { readonly $value: infer V } ? V : never;
export type InputOf<S> = S extends { readonly $input: infer I } ? I : never;

function convert(schema: Schema, input: unknown, direction: Direction): Parsed<unknown> {
  const run: Conversion = { direction, issues: [], depth: 0 };
  const value = schema.convert(input, run);
  return value === INVALID ? { ok: false, error: new ConversionError(run.issues) } : { ok: true, value };
}

/** Notes why a value is refused, and gives `INVALID`. */
export function refuse(run: Conversion, message: string): typeof INVALID {
  run.issues.push({ path: [], message });
  return INVALID;
}

/** Converts one part of a container, and puts its place in front of the paths of its issues. */
function part(schema: Schema, input: unknown, run: Conversion, key: string | number): unknown {
  const before = run.issues.length;
  const value = schema.convert(input, run);
  if (value === INVALID) for (const issue of run.issues.slice(before)) issue.path.unshift(key);
  return value;
}

class Check extends Schema {
  private readonly complaint: string;
  private readonly fits: (value: unknown) => boolean;

  constructor(complaint: string, fits: (value: unknown) => boolean) {
    super();
    this.complaint = complaint;
    this.fits = fits;
  }

  convert(input: unknown, run: Conversion): unknown {
    return this.fits(input) ? input : refuse(run, this.complaint);
  }
}

/** A value that passes unchanged both ways when `fits` accepts it. */
export function check<T>(complaint: string, fits: (value: unknown) => boolean): Schema<T> {
  return new Check(complaint, fits) as Schema<T>;
}

export const string = check<string>("expected a string", (value) => typeof value === "string");
export const number = check<number>("expected a number", Number.isFinite);
export const integer = check<number>("expected an integer", Number.isInteger);
export const boolean = check<boolean>("expected true or false", (value) => typeof value === "boolean");
/** Any JSON value, also an absent one. */
export const json = check<unknown>("", () => true);

class Literal extends Schema {
  private readonly values: ReadonlySet<unknown>;

  constructor(values: readonly unknown[]) {
    super();
    this.values = new Set(values);
  }

  override get constants(): ReadonlySet<unknown> {
    return this.values;
  }

  convert(input: unknown, run: Conversion): unknown {
    if (this.values.has(input)) return input;
    return refuse(run, `expected ${[...this.values].map((value) => JSON.stringify(value)).join(" or ")}`);
  }
}

/** Exactly one of these values. */
export function literal<const T extends (string | number | boolean)[]>(...values: T): Schema<T[number]> {
  return new Literal(values) as Schema<T[number]>;
}

/** A closed set of texts: the schema also carries its members by name. */
export function enumeration<const M extends Record<string, string>>(
  members: M,
): Schema<M[keyof M]> & Readonly<M> {
  return Object.assign(new Literal(Object.values(members)) as Schema<M[keyof M]>, members);
}

const ZONED = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d+)?(?:Z|[+-]\d{2}:\d{2})$/;

class DateTime extends Schema<Date> {
  convert(input: unknown, { direction, issues }: Conversion): unknown {
    const date =
      direction === OUTBOUND ? input : typeof input === "string" && isZoned(input) && new Date(input);
    if (date instanceof Date && !Number.isNaN(date.getTime()))
      return direction === OUTBOUND ? date.toISOString() : date;
    issues.push({ path: [], message: "expected a date and time with a time zone" });
    return INVALID;
  }
}
export const dateTime: Schema<Date> = new DateTime();

function isZoned(text: string): boolean {
  return ZONED.test(text) && isCalendarDate(text.slice(0, 10));
}

/** `Date` turns the 30th of February into the 1st of March; here it is no date. */
function isCalendarDate(text: string): boolean {
  const day = Number(text.slice(8));
  return day <= 28 || new Date(`${text}T00:00:00Z`).getUTCDate() === day;
}

/** A calendar date without a time of day, written as in "2026-05-27". */
export class RFCDate {
  private readonly text: string;

  constructor(text: string) {
    if (!RFCDate.accepts(text)) throw new RangeError(`Not a calendar date: ${text}`);
    this.text = text;
  }

  static accepts(text: string): boolean {
    return /^\d{4}-\d{2}-\d{2}$/.test(text) && !Number.isNaN(Date.parse(text)) && isCalendarDate(text);
  }

  toString(): string {
    return this.text;
  }

  toJSON(): string {
    return this.text;
  }
}

class CalendarDate extends Schema<RFCDate> {
  convert(input: unknown, run: Conversion): unknown {
    if (run.direction === OUTBOUND && input instanceof RFCDate) return input.toString();
    if (run.direction === INBOUND && typeof input === "string" && RFCDate.accepts(input))
      return new RFCDate(input);
    return refuse(run, "expected a calendar date");
  }
}
export const date: Schema<RFCDate> = new CalendarDate();

class List extends Schema {
  private readonly item: Schema;

  constructor(item: Schema) {
    super();
    this.item = item;
  }

  convert(input: unknown, run: Conversion): unknown {
    if (!Array.isArray(input)) return refuse(run, "expected a list");
    const out = new Array<unknown>(input.length);
    let valid = true;
    for (let index = 0; index < input.length; index++) {
      out[index] = part(this.item, input[index], run, index);
      if (out[index] === INVALID) valid = false;
    }
    return valid ? out : INVALID;
  }
}

/** A list whose every element is of this shape. */
export function list<S extends Schema>(item: S): Schema<ValueOf<S>[], readonly InputOf<S>[]> {
  return new List(item) as Schema<ValueOf<S>[], readonly InputOf<S>[]>;
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** Sets a key that came from outside: "__proto__" too is plain data. */
function put(record: Record<string, unknown>, key: string, value: unknown): void {
  if (key === "__proto__")
    Object.defineProperty(record, key, { value, enumerable: true, configurable: true, writable: true });
  else record[key] = value;
}

class MapOf extends Schema {
  private readonly item: Schema;

  constructor(item: Schema) {
    super();
    this.item = item;
  }

  convert(input: unknown, run: Conversion): unknown {
    if (!isRecord(input)) return refuse(run, "expected an object");
    const out: Record<string, unknown> = {};
    let valid = true;
    for (const key of Object.keys(input)) {
      const value = part(this.item, input[key], run, key);
      if (value === INVALID) valid = false;
      else if (value !== undefined) put(out, key, value);
    }
    return valid ? out : INVALID;
  }
}

/** An object whose keys are data: they stay as they are. */
export function map<S extends Schema>(
  item: S,
): Schema<Record<string, ValueOf<S>>, Readonly<Record<string, InputOf<S>>>> {
  return new MapOf(item) as Schema<Record<string, ValueOf<S>>, Readonly<Record<string, InputOf<S>>>>;
}

// ---- presence

class Maybe extends Schema {
  private readonly inner: Schema;
  private readonly empty: null | undefined;

  constructor(inner: Schema, empty: null | undefined) {
    super();
    this.inner = inner;
    this.empty = empty;
  }

  override get constants(): ReadonlySet<unknown> | undefined {
    return this.inner.constants && new Set([...this.inner.constants, this.empty]);
  }

  convert(input: unknown, run: Conversion): unknown {
    return input === this.empty ? input : this.inner.convert(input, run);
  }
}

declare const omissible: unique symbol;
export type Optional<V, I = V> = Schema<V | undefined, I | undefined> & { [omissible]: "value" };
export type Defaulted<V, I = V> = Schema<V, I | undefined> & { [omissible]: "input" };

/** The key may be absent; null is refused. */
export function optional<S extends Schema>(inner: S): Optional<ValueOf<S>, InputOf<S>> {
  return new Maybe(inner, undefined) as Schema as Optional<ValueOf<S>, InputOf<S>>;
}

/** The key must be there, but may hold null. */
export function nullable<S extends Schema>(inner: S): Schema<ValueOf<S> | null, InputOf<S> | null> {
  return new Maybe(inner, null) as Schema<ValueOf<S> | null, InputOf<S> | null>;
}

class Default extends Schema {
  private readonly inner: Schema;
  private readonly fallback: unknown;

  constructor(inner: Schema, fallback: unknown) {
    super();
    this.inner = inner;
    this.fallback = fallback;
  }

  override get constants(): ReadonlySet<unknown> | undefined {
    return this.inner.constants && new Set([...this.inner.constants, undefined]);
  }

  convert(input: unknown, run: Conversion): unknown {
    if (input !== undefined) return this.inner.convert(input, run);
    return typeof this.fallback === "function" ? this.fallback() : this.fallback;
  }
}

/** Fills an absent key in, both ways, so the gateway always receives it. A null is not replaced. */
export function withDefault<S extends Schema>(
  inner: S,
  fallback: Extract<ValueOf<S>, string | number | boolean | null> | (() => ValueOf<S>),
): Defaulted<ValueOf<S>, InputOf<S>> {
  return new Default(inner, fallback) as Schema as Defaulted<ValueOf<S>, InputOf<S>>;
}

// ---- objects

export type Shape = Readonly<Record<string, Schema>>;

type Camel<K extends string> = K extends `${infer A}_${infer B}`
  ? `${Camel<A>}${Capitalize<Camel<B>>}`
  : K extends `${infer A}-${infer B}`
    ? `${Camel<A>}${Capitalize<Camel<B>>}`
    : K;
type FieldName<K> = K extends string ? Uncapitalize<Camel<K>> : never;
type Flat<T> = { [K in keyof T]: T[K] };
type ObjectValue<S extends Shape> = Flat<
  { [K in keyof S as S[K] extends { [omissible]: "value" } ? never : FieldName<K>]: S[K]["$value"] } & {
    [K in keyof S as S[K] extends { [omissible]: "value" } ? FieldName<K> : never]?: S[K]["$value"];
  }
>;
type ObjectInput<S extends Shape> = Flat<
  { [K in keyof S as S[K] extends { [omissible]: string } ? never : FieldName<K>]: S[K]["$input"] } & {
    [K in keyof S as S[K] extends { [omissible]: string } ? FieldName<K> : never]?: S[K]["$input"];
  }
>;

/** The name in a value of a key of the wire: "created_at" is `createdAt`, "If-Match" is `ifMatch`. */
export function fieldName(wire: string): string {
  const name = wire.replace(/[_-](.)/g, (_, next: string) => next.toUpperCase());
  return name.charAt(0).toLowerCase() + name.slice(1);
}

/** What `object` gives: a model whose keys can be seen. */
export class ObjectSchema<Value = unknown, Input = Value> extends Schema<Value, Input> {
  readonly shape: Shape;
  /** For each key its name on the wire, its name in a value, and its schema. Worked out on first use: most models never run. */
  private keys: [string, string, Schema][] | undefined;

  constructor(shape: Shape) {
    super();
    this.shape = shape;
  }

  convert(input: unknown, run: Conversion): unknown {
    if (!isRecord(input)) return refuse(run, "expected an object");
    this.keys ??= Object.entries(this.shape).map(([wire, schema]) => [wire, fieldName(wire), schema]);
    const out: Record<string, unknown> = {};
    let valid = true;
    for (const key of this.keys) {
      const from = key[run.direction];
      const value = part(key[2], input[from], run, from);
      if (value === INVALID) valid = false;
      else if (value !== undefined) out[run.direction === INBOUND ? key[1] : key[0]] = value;
    }
    return valid ? out : INVALID;
  }
}

/** An object with these keys; others are dropped both ways. */
export function object<S extends Shape>(shape: S): ObjectSchema<ObjectValue<S>, ObjectInput<S>> {
  return new ObjectSchema(shape);
}

class Whole extends ObjectSchema {
  override convert(input: unknown, run: Conversion): unknown {
    if (run.direction === OUTBOUND && isRecord(input)) {
      const known = new Set(Object.keys(this.shape).map(fieldName));
      const surplus = Object.keys(input).find((name) => input[name] !== undefined && !known.has(name));
      if (surplus !== undefined) return refuse(run, `"${surplus}" does not belong here`);
    }
    return super.convert(input, run);
  }
}

/**
 * The same object, which does not go out while a value holds more than it declares. For the plainest form in a union:
 * what a richer form refuses must not pass for it, cut down to its few keys. Reading stays as it was.
 */
export function whole<V, I>(model: ObjectSchema<V, I>): ObjectSchema<V, I> {
  return new Whole(model.shape) as ObjectSchema as ObjectSchema<V, I>;
}

const EXTRA = "additionalProperties";

class Extensible extends ObjectSchema {
  private readonly extra: Schema;

  constructor(shape: Shape, extra: Schema) {
    super(shape);
    this.extra = map(extra);
  }

  override convert(input: unknown, run: Conversion): unknown {
    const declared = super.convert(input, run);
    if (!isRecord(input)) return INVALID;
    const extra = this.extra.convert(
      run.direction === INBOUND ? this.undeclared(input) : (input[EXTRA] ?? {}),
      run,
    );
    if (declared === INVALID || extra === INVALID) return INVALID;
    if (run.direction === OUTBOUND) return { ...(extra as object), ...(declared as object) };
    return Object.keys(extra as object).length > 0 ? { ...(declared as object), [EXTRA]: extra } : declared;
  }

  private undeclared(input: Record<string, unknown>): Record<string, unknown> {
    return Object.fromEntries(Object.entries(input).filter(([key]) => !Object.hasOwn(this.shape, key)));
  }
}

type Extras<V> = { additionalProperties?: Record<string, V> | undefined };

/** An object that keeps the keys it doesn't declare, gathered under `additionalProperties` in its value. */
export function extensible<S extends Shape, E extends Schema = typeof json>(
  shape: S,
  extra: E = json as unknown as E,
): ObjectSchema<ObjectValue<S> & Extras<ValueOf<E>>, ObjectInput<S> & Extras<InputOf<E>>> {
  return new Extensible(shape, extra) as ObjectSchema<
    ObjectValue<S> & Extras<ValueOf<E>>,
    ObjectInput<S> & Extras<InputOf<E>>
  >;
}

// ---- unions

type Members = ReadonlyMap<unknown, readonly Schema[]>;

/** The members by the constants of one key, or nothing where a member has none there. */
function membersByTag(members: readonly Schema[], tag: string): Members | undefined {
  const byTag = new Map<unknown, Schema[]>();
  for (const member of members) {
    const constants = member instanceof ObjectSchema ? member.shape[tag]?.constants : undefined;
    if (!constants) return undefined;
    for (const constant of constants) byTag.set(constant, [...(byTag.get(constant) ?? []), member]);
  }
  return byTag;
}

/** The value of the first member that accepts the input. */
function convertByFirst(members: readonly Schema[], input: unknown, run: Conversion): unknown {
  const before = run.issues.length;
  for (const member of members) {
    const value = member.convert(input, run);
    if (value === INVALID) continue;
    run.issues.length = before;
    return value;
  }
  return run.issues.length > before ? INVALID : refuse(run, "fits no member of the union");
}

class Union extends Schema {
  private readonly members: readonly Schema[];
  private tag: { key: string; members: Members } | null | undefined;

  constructor(members: readonly Schema[]) {
    super();
    this.members = members;
  }

  convert(input: unknown, run: Conversion): unknown {
    return convertByFirst(this.candidates(input), input, run);
  }

  /** A member whose constant differs from the input's can only fail, so it is passed over. */
  private candidates(input: unknown): readonly Schema[] {
    if (this.tag === undefined) this.tag = this.findTag();
    return this.tag && isRecord(input) ? (this.tag.members.get(input[this.tag.key]) ?? []) : this.members;
  }

  private findTag(): typeof this.tag {
    for (const key of ["type", "mode", "event"]) {
      const members = membersByTag(this.members, key);
      if (members) return { key, members };
    }
    return null;
  }
}

/** A value of one of the members: the first that accepts it converts it. */
export function union<M extends Schema[]>(...members: M): Schema<ValueOf<M[number]>, InputOf<M[number]>> {
  return new Union(members) as Schema<ValueOf<M[number]>, InputOf<M[number]>>;
}

/** Marks the values that came as no known member of their union. */
export const UNKNOWN: unique symbol = Symbol("UNKNOWN");
export type Unknown<K extends string> = { [P in K]: "UNKNOWN" } & { raw?: unknown; isUnknown: true };

class Tagged extends Union {
  private readonly key: string;
  private readonly all: readonly Schema[];
  private byTag: Members | undefined;

  constructor(key: string, members: readonly Schema[]) {
    super(members);
    this.key = key;
    this.all = members;
  }

  override convert(input: unknown, run: Conversion): unknown {
    if (run.direction === OUTBOUND) return super.convert(input, run);
    const before = run.issues.length;
    const value = this.readMember(input, run);
    if (value !== INVALID) return value;
    run.issues.length = before;
    const unknown = {
      ...(input === undefined ? {} : { raw: input }),
      [this.key]: "UNKNOWN",
      isUnknown: true,
    };
    return Object.defineProperty(unknown, UNKNOWN, { value: true });
  }

  private readMember(input: unknown, run: Conversion): unknown {
    const tag = isRecord(input) ? input[this.key] : undefined;
    if (typeof tag !== "string") return INVALID;
    this.byTag ??= membersByTag(this.all, this.key);
    return convertByFirst(this.byTag ? (this.byTag.get(tag) ?? []) : this.all, input, run);
  }
}

/**
 * As a union of objects told apart by one key, but what no member can read arrives whole, marked as unknown. What was
 * read can be passed back in as it is; an unknown value inside it is refused when it is written.
 */
export function tagged<K extends string, M extends Schema[]>(
  key: K,
  ...members: M
): Schema<ValueOf<M[number]> | Unknown<K>, InputOf<M[number]> | Unknown<K>> {
  return new Tagged(key, members) as Schema<ValueOf<M[number]> | Unknown<K>, InputOf<M[number]> | Unknown<K>>;
}

class Lazy extends Schema {
  private readonly get: () => Schema;

  constructor(get: () => Schema) {
    super();
    this.get = get;
  }

  convert(input: unknown, run: Conversion): unknown {
    if (run.depth >= DEEPEST) return refuse(run, "nested too deeply");
    run.depth++;
    const value = this.get().convert(input, run);
    run.depth--;
    return value;
  }
}

/** For a model that contains itself. */
export function lazy<V, I = V>(get: () => Schema<V, I>): Schema<V, I> {
  return new Lazy(get) as Schema<V, I>;
}

class TwoWay extends Schema {
  private readonly ways: readonly [Schema, Schema];

  constructor(inbound: Schema, outbound: Schema) {
    super();
    this.ways = [inbound, outbound];
  }

  convert(input: unknown, run: Conversion): unknown {
    return this.ways[run.direction].convert(input, run);
  }
}

/** For the few shapes that are read and written by different rules. */
export function twoWay<I extends Schema, O extends Schema>(
  inbound: I,
  outbound: O,
): Schema<ValueOf<I>, InputOf<O>> {
  return new TwoWay(inbound, outbound) as Schema<ValueOf<I>, InputOf<O>>;
}
