import { asArray, asRecord, type JsonRecord, parseJson } from "../../../src/shared/text/json-values.ts";

/**
 * Corrects a call's arguments in place, and returns the first error as a text for the model. Only the usual parts of
 * JSON Schema are checked. Some models send null, "" or 0 for unused arguments, and numbers, booleans, lists or objects
 * as texts. `place` is where the arguments stand in those of the call.
 */
export function argumentFault(schema: JsonRecord, args: JsonRecord, place = ""): string | undefined {
  const properties = asRecord(schema.properties) ?? {};
  const faults = Object.keys(args).map((name) => {
    const property = asRecord(properties[name]);
    if (property) return valueFault(property, args, name, place + name);
    if (schema.additionalProperties !== false) return undefined;
    return `There is no argument "${place}${name}", only ${Object.keys(properties).join(", ") || "an empty object"}.`;
  });
  const missing = asArray(schema.required)?.find((name) => args[String(name)] === undefined);
  if (missing !== undefined) faults.push(`The argument "${place}${missing}" is missing.`);
  return faults.find(Boolean);
}

/** The same for the value at `key`. */
function valueFault(schema: JsonRecord, holder: JsonRecord, key: string, name: string): string | undefined {
  const forms = (asArray(schema.anyOf) ?? asArray(schema.oneOf) ?? [schema]).map(
    (form) => asRecord(form) ?? {},
  );
  const formsOf = (value: unknown) =>
    forms.filter(({ type }) => [type].flat().some((one) => one === undefined || isOfType(value, one)));
  const isAllowed = (value: unknown) => formsOf(value).length > 0;
  const written = holder[key];
  const meant = typeof written === "string" && !isAllowed(written) ? parseJson(written) : undefined;
  if (meant !== undefined && isAllowed(meant)) holder[key] = meant;
  const value = holder[key];
  const form = bestForm(formsOf(value), value);
  const fault = form
    ? limitFault(form, value)
    : `must be of type ${forms.flatMap(({ type }) => type).join(" or ")}.`;
  // An entry of a list can't be left out.
  if (fault && Number(value) <= 0 && !Array.isArray(holder)) {
    delete holder[key];
    return undefined;
  }
  if (fault) return `The argument "${name}" ${fault}`;
  const items = asRecord(form?.items);
  if (Array.isArray(value) && items) {
    const list = value as unknown as JsonRecord;
    return value.map((_, index) => valueFault(items, list, String(index), `${name}[${index}]`)).find(Boolean);
  }
  const record = asRecord(value);
  return form && record ? argumentFault(form, record, `${name}.`) : undefined;
}

function isOfType(value: unknown, type: unknown): boolean {
  if (type === "integer") return Number.isInteger(value);
  if (type === "null") return value === null;
  return type === (Array.isArray(value) ? "array" : value === null ? "null" : typeof value);
}

/** Of the forms that a value may have, one whose limits it keeps, and which knows most of its parts. */
function bestForm(forms: readonly JsonRecord[], value: unknown): JsonRecord | undefined {
  const parts = Object.entries(asRecord(value) ?? {});
  const known = ({ properties }: JsonRecord) =>
    parts.filter(([name, part]) => {
      const property = asRecord(asRecord(properties)?.[name]);
      return property && (asArray(property.enum)?.includes(part) ?? true);
    }).length;
  const isKept = (form: JsonRecord) => Number(!limitFault(form, value));
  return forms.toSorted((one, other) => isKept(other) - isKept(one) || known(other) - known(one))[0];
}

function limitFault(schema: JsonRecord, value: unknown): string | undefined {
  const { minimum, maximum, minLength, maxLength, minItems, maxItems, description = "" } = schema;
  const choices = asArray(schema.enum);
  if (choices && !choices.includes(value)) return `must be one of ${choices.join(", ")}.`;
  const [size, least, most, unit] = Array.isArray(value)
    ? [value.length, minItems, maxItems, " items"]
    : typeof value === "string"
      ? [value.length, minLength, maxLength, " characters"]
      : [value ?? Number.NaN, minimum, maximum, ""];
  if (Number(size) > Number(most ?? Number.POSITIVE_INFINITY))
    return `must be at most ${most}${unit}. ${description}`.trim();
  return Number(size) < Number(least ?? Number.NEGATIVE_INFINITY)
    ? `must be at least ${least}${unit}.`
    : undefined;
}
