/*
 * Describes the removal of a whole conversation, answered with a deletion record in place of the
 * conversation.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The id in the path is all that selects the conversation, so this request has no body field.
 */
export const ConversationsDeleteRequest = object({
  conversation_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ConversationsDeleteRequest extends InputOf<typeof ConversationsDeleteRequest> {}

/** Deletes a conversation. */
export const llmConversationsDelete = endpoint({
  id: "conversations.delete",
  at: "DELETE /api/v1/llm/conversations/{conversation_id}",
  request: ConversationsDeleteRequest,
  answers: answer(200, components.ConversationDeletedObject),
});
