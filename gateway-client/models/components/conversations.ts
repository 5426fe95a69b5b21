import {
  boolean,
  type InputOf,
  integer,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";
import { Item } from "./items.ts";

/** A reference to one conversation by its id. */
export const Conversation = object({
  id: string,
});
export interface Conversation extends ValueOf<typeof Conversation> {}

/** One conversation as the gateway keeps it. */
export const ConversationObject = object({
  id: string,
  object: literal("conversation"),
  created_at: number,
  metadata: optional(nullable(map(string))),
  identity: optional(string),
  deleted_at: nullable(number),
});
export interface ConversationObject extends ValueOf<typeof ConversationObject> {}

/** One page of conversations. */
export const ConversationListObject = object({
  object: literal("list"),
  data: list(ConversationObject),
  has_more: boolean,
  last_id: optional(string),
});
export interface ConversationListObject extends ValueOf<typeof ConversationListObject> {}

/** The confirmation that a conversation was deleted. */
export const ConversationDeletedObject = object({
  id: string,
  object: literal("conversation.deleted"),
  deleted: boolean,
});
export interface ConversationDeletedObject extends ValueOf<typeof ConversationDeletedObject> {}

/** Creates a conversation, with its first items if there are any. */
export const CreateConversationRequest = object({
  items: optional(list(Item)),
  metadata: optional(map(string)),
});
export interface CreateConversationRequest extends InputOf<typeof CreateConversationRequest> {}

/** Adds items to a conversation. */
export const CreateItemsRequest = object({
  items: list(Item),
  include: optional(list(string)),
});
export interface CreateItemsRequest extends InputOf<typeof CreateItemsRequest> {}

/** One page of the input items of a stored response. */
export const InputItemListObject = object({
  object: literal("list"),
  data: list(Item),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface InputItemListObject extends ValueOf<typeof InputItemListObject> {}

/** The confirmation that a stored response was deleted. */
export const DeleteResponseObject = object({
  id: string,
  object: literal("response"),
  deleted: boolean,
});
export interface DeleteResponseObject extends ValueOf<typeof DeleteResponseObject> {}

/** The error of a failed response. */
export const ErrorT = object({
  code: string,
  message: string,
});
export interface ErrorT extends ValueOf<typeof ErrorT> {}

/** Why a response ended incomplete. */
export const IncompleteDetails = object({
  type: optional(string),
  reason: string,
});
export interface IncompleteDetails extends ValueOf<typeof IncompleteDetails> {}

/** The error event of a response stream. */
export const ErrorEvent = object({
  type: literal("error"),
  sequence_number: integer,
  code: string,
  message: string,
  param: optional(string),
});
export interface ErrorEvent extends ValueOf<typeof ErrorEvent> {}

/** The log probability of one output token. */
export const LogProbToken = object({
  token: string,
  logprob: number,
  bytes: optional(list(number)),
});
export interface LogProbToken extends ValueOf<typeof LogProbToken> {}

/** New metadata for a conversation. */
export const Update = object({
  metadata: map(string),
});
export interface Update extends InputOf<typeof Update> {}
