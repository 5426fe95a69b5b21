/*
 * Pins down how the wire models convert, in both directions. Two tables run one input per row
 * through `read` or `write` and compare the outcome with an expected value or with a refusal. The
 * tests after them cover what such a comparison can't show: the hidden marker on unknown values,
 * the text of an error, and input built to reach a prototype or to nest without end.
 */
import { expect, test } from "vitest";
import {
  boolean,
  date,
  dateTime,
  enumeration,
  extensible,
  integer,
  json,
  lazy,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  type Parsed,
  RFCDate,
  type Schema,
  string,
  tagged,
  UNKNOWN,
  union,
  withDefault,
} from "./schema.ts";

const REFUSED = "refused";
/**
 * Folds a failure into one constant, so that a table row can expect it like a value. No row may
 * therefore use this text as a genuine result.
 */
const result = (parsed: Parsed<unknown>) => (parsed.ok ? parsed.value : REFUSED);

const Cat = object({ type: literal("cat"), life_count: integer });
const Dog = object({ type: literal("dog"), name: optional(string) });
const Pet = tagged("type", Cat, Dog);
const Colour = enumeration({ Red: "red", DarkBlue: "dark-blue" });
/**
 * One field for each rule of presence: `a` is required, `b` may be absent but not null, `c` may be
 * null but not absent, and `d` is filled in when absent.
 */
const Presence = object({ a: string, b: optional(string), c: nullable(string), d: withDefault(string, "x") });
const Open = extensible({ own_key: optional(string) });

// The comparison passes over the non-enumerable `UNKNOWN` marker, so the rows for unknown values
// leave it out. The tag "constructor" must find no member, which holds because members are looked
// up in a `Map` and not in a plain object.
test.each<[name: string, model: Schema, wire: unknown, value: unknown]>([
  ["string", string, "", ""],
  ["string from number", string, 1, REFUSED],
  ["number", number, 7.5, 7.5],
  ["integer written with a point", integer, JSON.parse("7.0"), 7],
  ["integer with a fraction", integer, 7.5, REFUSED],
  ["boolean from text", boolean, "true", REFUSED],
  ["enum", Colour, "dark-blue", Colour.DarkBlue],
  ["enum in another case", Colour, "Red", REFUSED],
  ["list", list(integer), [1, 2], [1, 2]],
  ["list with one bad element", list(integer), [1, "2"], REFUSED],
  ["map keeps its keys", map(integer), { snake_case: 1 }, { snake_case: 1 }],
  ["any value keeps its keys", json, { snake_case: null }, { snake_case: null }],
  [
    "object renames its keys",
    object({ created_at: integer, "If-Match": string }),
    { created_at: 1, "If-Match": "e" },
    { createdAt: 1, ifMatch: "e" },
  ],
  ["object drops what it does not declare", object({}), { more: 1 }, {}],
  ["object from null", object({}), null, REFUSED],
  ["object from a list", object({}), [], REFUSED],
  ["absent optional and default", Presence, { a: "", c: null }, { a: "", c: null, d: "x" }],
  ["null where only absence is allowed", Presence, { a: "", b: null, c: null }, REFUSED],
  ["null in place of a default", Presence, { a: "", c: null, d: null }, REFUSED],
  ["absence where only null is allowed", Presence, { a: "" }, REFUSED],
  [
    "extra keys are kept",
    Open,
    { own_key: "a", more_keys: null },
    { ownKey: "a", additionalProperties: { more_keys: null } },
  ],
  ["no extra keys", Open, { own_key: "a" }, { ownKey: "a" }],
  ["date with an offset", dateTime, "2026-03-01T01:30:00.123456+02:00", new Date("2026-02-28T23:30:00.123Z")],
  ["date without a zone", dateTime, "2026-03-01T01:30:00", REFUSED],
  ["date that does not exist", dateTime, "2026-02-30T00:00:00Z", REFUSED],
  ["calendar date", date, "2024-02-29", new RFCDate("2024-02-29")],
  ["calendar date that does not exist", date, "2026-02-29", REFUSED],
  [
    "first member of a union",
    union(object({ a: string }), object({ a: string, b: string })),
    { a: "1", b: "2" },
    { a: "1" },
  ],
  ["no member of a union", union(string, integer), true, REFUSED],
  ["known tag", Pet, { type: "cat", life_count: 9 }, { type: "cat", lifeCount: 9 }],
  [
    "unknown tag",
    Pet,
    { type: "cow", life_count: 1 },
    { type: "UNKNOWN", raw: { type: "cow", life_count: 1 }, isUnknown: true },
  ],
  [
    "known tag with a bad field",
    Pet,
    { type: "cat" },
    { type: "UNKNOWN", raw: { type: "cat" }, isUnknown: true },
  ],
  [
    "tag that every object has",
    Pet,
    { type: "constructor" },
    { type: "UNKNOWN", raw: { type: "constructor" }, isUnknown: true },
  ],
  ["tag that is no text", Pet, { type: 1 }, { type: "UNKNOWN", raw: { type: 1 }, isUnknown: true }],
  ["no object at all", Pet, null, { type: "UNKNOWN", raw: null, isUnknown: true }],
  ["absent tagged value", object({ pet: Pet }), {}, { pet: { type: "UNKNOWN", isUnknown: true } }],
])("reads: %s", (_, model, wire, value) => expect(result(model.read(wire))).toEqual(value));

// Writing looks fields up by their camel case names, so a stray `life_count: 1` is ignored and
// `lifeCount: 9` goes out. Extra keys are spread before the declared ones, which is why `own_key`
// ends as "a" and not "b". An unknown value is refused because no member of `Pet` has the tag
// "UNKNOWN".
test.each<[name: string, model: Schema, value: unknown, wire: unknown]>([
  [
    "fields become keys, others are dropped",
    Cat,
    { type: "cat", lifeCount: 9, life_count: 1 },
    { type: "cat", life_count: 9 },
  ],
  ["a default is always sent", Presence, { a: "", c: null }, { a: "", c: null, d: "x" }],
  ["an absent field is not sent", Dog, { type: "dog", name: undefined }, { type: "dog" }],
  ["a date goes out in UTC", dateTime, new Date("2026-03-01T01:30:00+02:00"), "2026-02-28T23:30:00.000Z"],
  ["a date as text", dateTime, "2026-03-01T01:30:00Z", REFUSED],
  ["an invalid date", dateTime, new Date(Number.NaN), REFUSED],
  ["a calendar date", date, new RFCDate("2026-05-27"), "2026-05-27"],
  [
    "extra keys, a declared one wins",
    Open,
    { ownKey: "a", additionalProperties: { own_key: "b", more: 1 } },
    { own_key: "a", more: 1 },
  ],
  ["an unknown value", Pet, result(Pet.read({ type: "cow" })), REFUSED],
])("writes: %s", (_, model, value, wire) => expect(result(model.write(value))).toEqual(wire));

test("an unknown value is marked out of sight, and is a new one each time", () => {
  const [first, second] = result(list(Pet).read([{ type: "cow" }, { type: "cow" }])) as object[];
  // Not enumerable means that the marker stays out of `Object.keys`, spreads and JSON, so a copy
  // made by spreading loses it.
  const marker = { value: true, enumerable: false, writable: false, configurable: false };
  expect(Object.getOwnPropertyDescriptor(first, UNKNOWN)).toEqual(marker);
  expect(first).not.toBe(second);
});

test("every refused place is named, and no refused value", () => {
  // Each container puts its own key in front of the path as the refusal travels up: `life_count`,
  // then 0, then `pets`. The second issue shows that reading goes on after the first, and the
  // exact message leaves no room for "secret".
  const parsed = object({ pets: list(Cat), key: integer }).read({ pets: [{ type: "cat" }], key: "secret" });
  expect(parsed).toMatchObject({
    ok: false,
    error: { message: "pets.0.life_count: expected an integer\nkey: expected an integer" },
  });
});

test("nothing from the wire touches a prototype or exhausts the stack", () => {
  // `JSON.parse` makes "__proto__" an own key, whereas an object literal in code would set the
  // prototype and test nothing.
  const hostile = JSON.parse('{"__proto__":{"admin":true},"constructor":1}');
  for (const model of [map(json), Open]) {
    const value = result(model.read(hostile)) as Record<string, Record<string, unknown>>;
    expect(value.admin).toBeUndefined();
    // The map holds the keys directly, while `Open` gathers them under `additionalProperties`;
    // both must keep "__proto__" as plain data.
    expect(Object.keys(value.additionalProperties ?? value)).toEqual(["__proto__", "constructor"]);
  }
  expect({}).not.toHaveProperty("admin");

  // Each `lazy` step counts one level, and the conversion refuses at 200, long before 50,000
  // brackets could use up the stack.
  const Nest: Schema = union(integer, list(lazy(() => Nest)), map(lazy(() => Nest)));
  const deep = `${"[".repeat(50_000)}${"]".repeat(50_000)}`;
  expect(result(Nest.read(JSON.parse(deep)))).toBe(REFUSED);
  // Shallow nesting of lists and maps must still pass, so the limit can't be met by refusing
  // recursion as such.
  expect(result(Nest.read([[[1]], { a: [2] }]))).toEqual([[[1]], { a: [2] }]);
});
