/*
 * Describes the removal of several conversation items in one call, answered with the
 * conversation's record.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The ids form a list in the request body because the path has room for the conversation alone.
 * The list schema sets no minimum or maximum length here.
 */
export const ConversationsItemsDeleteManyRequestBody = object({
  item_ids: list(string),
});
export interface ConversationsItemsDeleteManyRequestBody
  extends InputOf<typeof ConversationsItemsDeleteManyRequestBody> {}

/**
 * RequestBody nests the list, so callers write RequestBody: { item_ids: [...] }.
 */
export const ConversationsItemsDeleteManyRequest = object({
  conversation_id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: ConversationsItemsDeleteManyRequestBody,
});
export interface ConversationsItemsDeleteManyRequest
  extends InputOf<typeof ConversationsItemsDeleteManyRequest> {}

/** Deletes several items of a conversation. */
export const llmConversationsDeleteItems = endpoint({
  id: "conversations.items.deleteMany",
  at: "DELETE /api/v1/llm/conversations/{conversation_id}/items",
  request: ConversationsItemsDeleteManyRequest,
  answers: answer(200, components.ConversationObject),
});
