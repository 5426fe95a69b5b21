/*
 * Describes the call that creates a conversation and returns its record, whose id the other
 * conversation calls need in their paths.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * No conversation_id appears here, since the conversation does not exist before the call.
 */
export const ConversationsCreateRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateConversationRequest: components.CreateConversationRequest,
});
export interface ConversationsCreateRequest extends InputOf<typeof ConversationsCreateRequest> {}

/** Opens a conversation, with items if wanted. */
export const llmConversationsCreate = endpoint({
  id: "conversations.create",
  at: "POST /api/v1/llm/conversations",
  request: ConversationsCreateRequest,
  answers: answer(200, components.ConversationObject),
});
