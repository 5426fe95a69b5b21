import {
  ConversionError,
  check,
  type ObjectSchema,
  object,
  type Parsed,
  type Schema,
  type Shape,
  string,
  type ValueOf,
} from "../../lib/schema.ts";
import { type HTTPMeta, SDKError } from "./sdk-error.ts";

const isObject = (value: unknown) => typeof value === "object" && value !== null;
/** What the record of an error answer holds beside the fields of its body. */
const exchange = {
  request$: check<Request>("expected a request", isObject),
  response$: check<Response>("expected a response", isObject),
  body$: string,
};

type Exchange = ValueOf<ReturnType<typeof object<typeof exchange>>>;
type Body<S extends Shape> = ValueOf<ReturnType<typeof object<S>>>;

export interface TypedErrorClass<Fields = object> {
  new (
    data: Fields & Exchange,
    httpMeta: HTTPMeta,
  ): SDKError & Omit<Fields, "message"> & { readonly data$: Fields & Exchange };
  readonly body: ObjectSchema<Fields>;
  readonly record: ObjectSchema<Fields & Exchange>;
}

/** Any class of typed errors. */
export interface ErrorModel {
  new (data: never, httpMeta: HTTPMeta): SDKError;
  readonly body: Schema;
  readonly record: Schema<Exchange>;
}

/**
 * The base of an error class for answers with a body of this shape. An error carries the fields of its body, of which
 * `message`, or the message inside `error`, becomes its own.
 */
export function typedError<S extends Shape>(
  name: string,
  shape: S,
  messageOf: (body: Body<S>) => unknown = messageInside,
): TypedErrorClass<Body<S>> {
  return errorOf(name, models(shape), messageOf);
}

const messageModels = models({ message: string });

/** The base of an error class for answers whose body holds a message only. */
export function messageError(name: string): TypedErrorClass<{ message: string }> {
  return errorOf(name, messageModels, messageInside);
}

function models<S extends Shape>(shape: S) {
  return {
    body: object(shape) as Schema as ObjectSchema<Body<S>>,
    record: object({ ...shape, ...exchange }) as Schema as ObjectSchema<Body<S> & Exchange>,
  };
}

function errorOf<B>(
  name: string,
  { body, record }: { body: ObjectSchema<B>; record: ObjectSchema<B & Exchange> },
  messageOf: (body: B) => unknown,
): TypedErrorClass<B> {
  class TypedError extends SDKError {
    static readonly body = body;
    static readonly record = record;

    constructor(data: B & Exchange, httpMeta: HTTPMeta) {
      super(String(messageOf(data) || `API error occurred: ${JSON.stringify(data)}`), httpMeta);
      for (const [field, value] of Object.entries(data)) {
        if (field !== "message" && !(field in exchange)) Object.assign(this, { [field]: value });
      }
      this.name = name;
      // Hidden, for the record holds the request, whose credential must not show when the error is logged.
      Object.defineProperty(this, "data$", { value: data });
    }
  }
  return TypedError as unknown as TypedErrorClass<B>;
}

function messageInside(body: { message?: unknown; error?: unknown }): unknown {
  return body.message || (isObject(body.error) && (body.error as { message?: unknown }).message);
}

/** The typed error that the record of an error answer describes. */
export function readError(ErrorClass: ErrorModel, record: unknown): Parsed<SDKError> {
  const data = ErrorClass.record.read(record);
  if (!data.ok) return data;
  const { request$: request, response$: response, body$: body } = data.value;
  return { ok: true, value: new ErrorClass(data.value as never, { request, response, body }) };
}

/** The wire body of an error of exactly this class. */
export function writeError(ErrorClass: ErrorModel, error: unknown): Parsed<unknown> {
  if (error instanceof ErrorClass && error.constructor === ErrorClass) {
    return ErrorClass.body.write((error as SDKError & { data$: unknown }).data$);
  }
  const issue = { path: [], message: "expected an error of this very class" };
  return { ok: false, error: new ConversionError([issue]) };
}
