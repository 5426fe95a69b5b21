import {
  boolean,
  enumeration,
  type InputOf,
  json,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  tagged,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { BanWordsGuardrail, ClassifierGuardrail } from "./classification.ts";

/** What a guardrail looks for. */
export const GuardrailMode = enumeration({
  BanWords: "ban_words",
  PromptInjection: "prompt_injection",
  Leakage: "leakage",
  Classifier: "classifier",
});
export type GuardrailMode = ValueOf<typeof GuardrailMode>;

/** How sure a prompt injection must be, and what is said when one is refused. */
export const PromptInjectionConfig = object({
  threshold: withDefault(number, 0.7),
  rejection_message: withDefault(
    string,
    "I'm sorry, but I can't process this request. Please rephrase your message in a different way.",
  ),
});
export interface PromptInjectionConfig extends ValueOf<typeof PromptInjectionConfig> {}

/** How sure a leak must be, and what is said when one is refused. */
export const LeakageConfig = object({
  threshold: withDefault(number, 0.7),
  rejection_message: withDefault(
    string,
    "I'm sorry, but I can't help with that type of request. Please ask me something else.",
  ),
});
export interface LeakageConfig extends ValueOf<typeof LeakageConfig> {}

/** Refuses text that tries to give the model other instructions. */
export const PromptInjectionGuardrail = object({
  mode: literal("prompt_injection"),
  enabled: withDefault(boolean, true),
  check_output: optional(boolean),
  config: optional(PromptInjectionConfig),
});
export interface PromptInjectionGuardrail extends ValueOf<typeof PromptInjectionGuardrail> {}

/** Refuses text that would give something confidential away. */
export const LeakageGuardrail = object({
  mode: literal("leakage"),
  enabled: withDefault(boolean, true),
  check_output: optional(boolean),
  config: optional(LeakageConfig),
});
export interface LeakageGuardrail extends ValueOf<typeof LeakageGuardrail> {}

/** One guardrail; one of another kind arrives as unknown. */
export const GuardrailConfig = tagged(
  "mode",
  BanWordsGuardrail,
  PromptInjectionGuardrail,
  LeakageGuardrail,
  ClassifierGuardrail,
);
export type GuardrailConfig = ValueOf<typeof GuardrailConfig>;

/** The current guardrail settings. */
export const GetGuardrailsResponse = object({
  object: literal("guardrails_settings"),
  guardrails: list(GuardrailConfig),
});
export interface GetGuardrailsResponse extends ValueOf<typeof GetGuardrailsResponse> {}

/** The guardrails of the organisation, or of one of its teams. */
export const GuardrailsPolicy = object({
  team_id: nullable(string),
  guardrails: list(GuardrailConfig),
  updated_at: number,
});
export interface GuardrailsPolicy extends ValueOf<typeof GuardrailsPolicy> {}

/** The guardrails of the organisation and of each of its teams. */
export const ListGuardrailsPoliciesResponse = object({
  object: literal("list"),
  data: list(GuardrailsPolicy),
});
export interface ListGuardrailsPoliciesResponse extends ValueOf<typeof ListGuardrailsPoliciesResponse> {}

/** The answer to deleting guardrail settings. */
export const DeleteGuardrailsResponse = object({
  object: literal("guardrails_settings"),
  deleted: boolean,
  team_id: nullable(string),
});
export interface DeleteGuardrailsResponse extends ValueOf<typeof DeleteGuardrailsResponse> {}

/** Replaces the guardrails of the organisation or of one team. */
export const UpdateGuardrailsRequest = object({
  guardrails: list(GuardrailConfig),
  team_id: optional(nullable(string)),
});
export interface UpdateGuardrailsRequest extends InputOf<typeof UpdateGuardrailsRequest> {}

/** The guardrails as they are now stored. */
export const UpdateGuardrailsResponse = object({
  object: literal("guardrails_settings"),
  guardrails: list(GuardrailConfig),
  team_id: nullable(string),
  updated_at: number,
});
export interface UpdateGuardrailsResponse extends ValueOf<typeof UpdateGuardrailsResponse> {}

/** Text to try against the guardrails. */
export const TestGuardrailsRequest = object({
  content: string,
});
export interface TestGuardrailsRequest extends InputOf<typeof TestGuardrailsRequest> {}

/** Whether a text passes the guardrails, and which one stopped it. */
export const TestGuardrailsResponse = object({
  object: literal("guardrails_test_result"),
  passed: boolean,
  triggered_guardrail: optional(GuardrailMode),
  rejection_message: optional(string),
  user_input: optional(string),
  details: optional(map(json)),
});
export interface TestGuardrailsResponse extends ValueOf<typeof TestGuardrailsResponse> {}
