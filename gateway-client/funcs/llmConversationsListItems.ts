/*
 * Describes the paged listing of the items in one conversation, answered with the shared item list
 * schema.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, list, object, optional, string, withDefault } from "../lib/schema.ts";
import { ConversationItemList } from "../models/operations/conversation-items.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * With just a conversation_id, the request becomes limit 20 and order "asc". The fields after and
 * include stay unset, as they have no default.
 */
export const ConversationsItemsListRequest = object({
  conversation_id: string,
  after: optional(string),
  include: optional(list(string)),
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "asc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ConversationsItemsListRequest extends InputOf<typeof ConversationsItemsListRequest> {}

/** One page of a conversation's items. */
export const llmConversationsListItems = endpoint({
  id: "conversations.items.list",
  at: "GET /api/v1/llm/conversations/{conversation_id}/items",
  request: ConversationsItemsListRequest,
  answers: answer(200, ConversationItemList),
});
