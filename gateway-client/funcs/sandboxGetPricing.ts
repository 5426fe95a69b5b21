import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** What sessions cost. */
export const sandboxGetPricing = endpoint({
  id: "getSandboxPricing",
  at: "GET /api/v1/sandbox/pricing",
  answers: answer(200, components.SandboxPricingCard),
});
