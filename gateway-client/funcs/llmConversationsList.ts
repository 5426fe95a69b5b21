/*
 * Describes the paged listing of conversations, with optional filters by metadata and by search
 * text.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, map, object, optional, string, union, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * A filter can be given as one string or as a map with string values, such as { team: "a" }.
 */
export const Metadata = union(string, map(string));
export type Metadata = InputOf<typeof Metadata>;

/**
 * Leaving out limit and order asks for 20 conversations in "asc" order.
 */
export const ConversationsListRequest = object({
  after: optional(string),
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "asc"),
  metadata: optional(Metadata),
  search: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface ConversationsListRequest extends InputOf<typeof ConversationsListRequest> {}

/** One page of the conversations. */
export const llmConversationsList = endpoint({
  id: "conversations.list",
  at: "GET /api/v1/llm/conversations",
  request: ConversationsListRequest,
  answers: answer(200, components.ConversationListObject),
});
