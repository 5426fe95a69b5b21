import { byteStream } from "./files.ts";
import type { ResponseMatcher } from "./match.ts";
import { check, list, map, type Schema, string, twoWay, type ValueOf, withDefault } from "./schema.ts";
import { type EventStream, events } from "./sse.ts";

export type AnswerMatcher = Extract<ResponseMatcher, { schema: Schema }>;
type Codes = number | "default" | readonly (number | "default")[];

/** A good answer of an operation, and the value that it gives. */
export type Answer<V> = AnswerMatcher & { readonly value$?: V };

/** JSON of this shape. */
export function answer<S extends Schema>(codes: Codes, schema: S): Answer<ValueOf<S>> {
  return { enc: "json", codes: [codes].flat(), schema };
}

/** JSON together with the headers of the answer, under `headers` and `result`. */
export function answerWithHeaders<S extends Schema>(codes: Codes, schema: S): Answer<ValueOf<S>> {
  return { enc: "json", codes: [codes].flat(), schema, hdrs: true };
}

/** No body, so no value. */
export function noContent(code: number): Answer<undefined> {
  return { enc: "nil", codes: [code], schema: check("expected nothing", (value) => value === undefined) };
}

/** The whole body as one text. */
export function text<S extends Schema = typeof string>(
  ctype: string,
  schema: S = string as unknown as S,
): Answer<ValueOf<S>> {
  return { enc: "text", codes: [200], schema, ctype: [ctype] };
}

/** A body that is handed on as it arrives. Whoever gets it reads it to its end, or cancels it: else its connection stays. */
export function stream(...ctype: string[]): Answer<ReadableStream<Uint8Array>> {
  return { enc: "stream", codes: [200], schema: byteStream, ctype };
}

/** The same together with the headers of the answer, under `headers` and `result`. */
export function streamWithHeaders<S extends Schema>(schema: S, ...ctype: string[]): Answer<ValueOf<S>> {
  return { enc: "stream", codes: [200], schema, ctype, hdrs: true };
}

/** Server-sent events, each of this shape, read as they arrive; those without a name get the one that is given. */
export function eventStream<S extends Schema>(item: S, unnamed?: string): Answer<EventStream<ValueOf<S>>> {
  return { enc: "stream", codes: [200], schema: events(item, unnamed), ctype: ["text/event-stream"] };
}

const valuesByName = map(list(string));
/** The headers of an answer in the record that `answerWithHeaders` gives: each name with its values. Only an answer may lack them. */
export const headers = twoWay(
  withDefault(valuesByName, () => ({})),
  valuesByName,
);
