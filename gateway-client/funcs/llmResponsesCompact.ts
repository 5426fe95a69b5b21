/*
 * Declares the POST call that shortens a conversation, answered by a CompactedResponse with status
 * 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * This wrapper and the component it holds share a name; the components prefix tells the body
 * schema from the whole request.
 */
export const CompactResponseRequest = object({
  "X-On-Behalf-Of": optional(string),
  CompactResponseRequest: components.CompactResponseRequest,
});
export interface CompactResponseRequest extends InputOf<typeof CompactResponseRequest> {}

/** Condenses a conversation into fewer items. */
export const llmResponsesCompact = endpoint({
  id: "compactResponse",
  at: "POST /api/v1/llm/responses/compact",
  request: CompactResponseRequest,
  answers: answer(200, components.CompactedResponse),
});
