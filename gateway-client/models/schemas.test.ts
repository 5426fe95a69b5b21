/*
 * Checks the published conversions where names collide, where errors go to and from records, and
 * where headers are absent.
 */
import { expect, test } from "vitest";
import { componentSchemas, errorSchemas, operationSchemas } from "./schemas.ts";

/**
 * Stands for the HTTP exchange that is merged into an error's record beside the fields of its
 * body.
 */
const exchange = {
  request$: new Request("http://a.example"),
  response$: new Response(null, { status: 400 }),
  body$: "{}",
};

test("models, requests and errors of one name are told apart", () => {
  const value = { metadata: { a: "b" } };
  expect(componentSchemas.UpdateResponseRequest$outboundSchema(value)).toEqual({ ok: true, value });
  // The same value fails under the same name in the other record. The cast gets it past the
  // compiler so that the runtime check is what is tested.
  expect(operationSchemas.UpdateResponseRequest$outboundSchema(value as never)).toMatchObject({ ok: false });
});

test("an error is read from its record and written by its own class alone", () => {
  const body = { message: "no", code: "taken" };
  // `more` is an undeclared field: the read succeeds, but the key list below shows that `data$`
  // drops it.
  const read = errorSchemas.AcceptClusterInviteResponseBody$inboundSchema({ ...body, more: 1, ...exchange });
  if (!read.ok) throw read.error;
  expect(read.value).toMatchObject({
    name: "AcceptClusterInviteResponseBody",
    message: "no",
    code: "taken",
    statusCode: 400,
  });
  // Comparing arrays also fixes the order: body fields first, then those of the exchange.
  expect(Object.keys((read.value as unknown as { data$: object }).data$)).toEqual([
    "message",
    "code",
    ...Object.keys(exchange),
  ]);
  // Writing gives back only `message` and `code`, without the exchange.
  expect(errorSchemas.AcceptClusterInviteResponseBody$outboundSchema(read.value)).toEqual({
    ok: true,
    value: body,
  });
  expect(errorSchemas.AcceptClusterInviteAuthClusterResponseBody$outboundSchema(read.value)).toMatchObject({
    ok: false,
  });
});

test("an answer may come without its headers, but is not written without them", () => {
  const result = { environment: "e", flags: {} };
  // Reading turns `Result` into `result` and fills in empty headers.
  expect(operationSchemas.EvaluateFeatureFlagsResponse$inboundSchema({ Result: result })).toEqual({
    ok: true,
    value: { headers: {}, result },
  });
  // Taken off its record on purpose or not, the function still works, as it needs no `this`.
  const write = operationSchemas.EvaluateFeatureFlagsResponse$outboundSchema;
  expect(write({ result } as never)).toMatchObject({ ok: false });
  expect(write({ headers: {}, result })).toMatchObject({ ok: true });
});
