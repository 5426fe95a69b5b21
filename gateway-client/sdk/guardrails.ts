import { guardrailsDeleteGuardrails } from "../funcs/guardrailsDeleteGuardrails.ts";
import { guardrailsGetGuardrails } from "../funcs/guardrailsGetGuardrails.ts";
import { guardrailsListGuardrailsPolicies } from "../funcs/guardrailsListGuardrailsPolicies.ts";
import { guardrailsTestGuardrails } from "../funcs/guardrailsTestGuardrails.ts";
import { guardrailsUpdateGuardrails } from "../funcs/guardrailsUpdateGuardrails.ts";
import { group } from "../lib/group.ts";

/** What texts to and from models must not hold. */
export class Guardrails extends group({
  getGuardrails: guardrailsGetGuardrails,
  updateGuardrails: guardrailsUpdateGuardrails,
  deleteGuardrails: guardrailsDeleteGuardrails,
  listGuardrailsPolicies: guardrailsListGuardrailsPolicies,
  testGuardrails: guardrailsTestGuardrails,
}) {}
