/*
 * Checks which search filters Filter.read accepts, and that an accepted one comes back equal to
 * what went in.
 */
import { expect, it } from "vitest";
import { Filter } from "./vector-search.ts";

const and = (...filters: unknown[]) => ({ type: "and", filters });
const year = { type: "in", key: "year", value: [2025, 2026] };
const halfWritten = { type: "eq", key: "year" };

// Two levels down, the half-written comparison passes because FilterFiltersFilters falls back to
// json; one level down, no such fallback exists.
it.each([
  ["a comparison with a list", year, true],
  ["a comparison without a value", halfWritten, false],
  ["one inside a joined filter", and(year, halfWritten), false],
  ["one two levels down, which the gateway judges", and(and(year, halfWritten, and(year))), true],
  ["a comparison with null", { ...year, value: null }, false],
])("filters by %s", (_, filter, accepted) => {
  const read = Filter.read(filter);
  expect(read).toEqual(accepted ? { ok: true, value: filter } : { ok: false, error: expect.any(Error) });
});
