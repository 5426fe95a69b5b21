import { answer } from "../lib/answers.ts";
import { endpoint, typed, WHOLE_REQUEST } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/** Sets what sessions cost. */
export const sandboxSetPricing = endpoint({
  id: "setSandboxPricing",
  at: "PUT /api/v1/sandbox/pricing",
  request: components.SandboxPricingUpdate,
  body: WHOLE_REQUEST,
  answers: answer(200, components.SandboxPricingCard),
  errors: typed([422], errors.HTTPValidationError),
});
