/*
 * Describes the read of a conversation by id; its items are not part of this call and have their
 * own routes.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Here conversation_id fills the path placeholder, and X-On-Behalf-Of can be omitted.
 */
export const ConversationsRetrieveRequest = object({
  conversation_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ConversationsRetrieveRequest extends InputOf<typeof ConversationsRetrieveRequest> {}

/** One conversation's record. */
export const llmConversationsGet = endpoint({
  id: "conversations.retrieve",
  at: "GET /api/v1/llm/conversations/{conversation_id}",
  request: ConversationsRetrieveRequest,
  answers: answer(200, components.ConversationObject),
});
