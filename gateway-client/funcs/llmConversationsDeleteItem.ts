/*
 * Describes the removal of a single conversation item, answered with the record of the
 * conversation that held it.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Both ids are required because the route has a placeholder for each; their names must match those
 * placeholders.
 */
export const ConversationsItemsDeleteRequest = object({
  conversation_id: string,
  item_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ConversationsItemsDeleteRequest extends InputOf<typeof ConversationsItemsDeleteRequest> {}

/** Deletes one item of a conversation. */
export const llmConversationsDeleteItem = endpoint({
  id: "conversations.items.delete",
  at: "DELETE /api/v1/llm/conversations/{conversation_id}/items/{item_id}",
  request: ConversationsItemsDeleteRequest,
  answers: answer(200, components.ConversationObject),
});
