/*
 * Describes the call that posts new items to an existing conversation and reads back a list of
 * items, not the conversation record.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { ConversationItemList } from "../models/operations/conversation-items.ts";

/**
 * The id fills the placeholder in the route, while the items themselves go in the body under
 * CreateItemsRequest.
 */
export const ConversationsItemsCreateRequest = object({
  conversation_id: string,
  "X-On-Behalf-Of": optional(string),
  CreateItemsRequest: components.CreateItemsRequest,
});
export interface ConversationsItemsCreateRequest extends InputOf<typeof ConversationsItemsCreateRequest> {}

/** Adds items to a conversation. */
export const llmConversationsCreateItems = endpoint({
  id: "conversations.items.create",
  at: "POST /api/v1/llm/conversations/{conversation_id}/items",
  request: ConversationsItemsCreateRequest,
  answers: answer(200, ConversationItemList),
});
