/*
 * Describes the read of one item, using the item schema shared with other conversation calls.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { ConversationItem } from "../models/operations/conversation-items.ts";

/**
 * An item is addressed through its conversation, so item_id alone is not enough to build the path.
 */
export const ConversationsItemsRetrieveRequest = object({
  conversation_id: string,
  item_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ConversationsItemsRetrieveRequest
  extends InputOf<typeof ConversationsItemsRetrieveRequest> {}

/** One item of a conversation. */
export const llmConversationsGetItem = endpoint({
  id: "conversations.items.retrieve",
  at: "GET /api/v1/llm/conversations/{conversation_id}/items/{item_id}",
  request: ConversationsItemsRetrieveRequest,
  answers: answer(200, ConversationItem),
});
