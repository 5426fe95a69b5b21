/*
 * Declares a GET call without a request that returns budgets and default budgets mixed in one
 * list.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { list, literal, object, union, type ValueOf } from "../lib/schema.ts";
import { Budget, DefaultBudget } from "../models/operations/budgets.ts";

/**
 * An entry may have either shape, so callers must tell them apart before using a field that only
 * one has.
 */
export const ListBudgetsData = union(Budget, DefaultBudget);
export type ListBudgetsData = ValueOf<typeof ListBudgetsData>;

/**
 * The object key must hold the exact string "list".
 */
export const ListBudgetsResponseBody = object({
  object: literal("list"),
  data: list(ListBudgetsData),
});
export interface ListBudgetsResponseBody extends ValueOf<typeof ListBudgetsResponseBody> {}

/** Every budget that the caller may see. */
export const budgetsList = endpoint({
  id: "listBudgets",
  at: "GET /api/v1/budgeting/budgets",
  answers: answer(200, ListBudgetsResponseBody),
});
