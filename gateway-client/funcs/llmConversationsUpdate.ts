/*
 * Describes the POST call that changes an existing conversation and returns its record.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The endpoint names update as its body field, so a new name for this key has to be set in body
 * too.
 */
export const ConversationsUpdateRequest = object({
  conversation_id: string,
  "X-On-Behalf-Of": optional(string),
  update: components.Update,
});
export interface ConversationsUpdateRequest extends InputOf<typeof ConversationsUpdateRequest> {}

/** Replaces a conversation's metadata. */
export const llmConversationsUpdate = endpoint({
  id: "conversations.update",
  at: "POST /api/v1/llm/conversations/{conversation_id}",
  request: ConversationsUpdateRequest,
  body: "update",
  answers: answer(200, components.ConversationObject),
});
