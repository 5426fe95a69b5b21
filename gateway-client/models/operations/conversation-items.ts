/*
 * Describes the items stored in a conversation and the envelope that lists them. Most item shapes
 * come from the components module; the input message is defined here from a role and its contents,
 * then joined with the others in one large union. That union types a single retrieved item as well
 * as each entry of a list.
 */
import {
  boolean,
  enumeration,
  list,
  literal,
  map,
  nullable,
  object,
  optional,
  string,
  union,
  type ValueOf,
} from "../../lib/schema.ts";
import * as components from "../../models/components/index.ts";

export const InputMessageRole = enumeration({
  User: "user",
  Assistant: "assistant",
  System: "system",
  Developer: "developer",
});
export type InputMessageRole = ValueOf<typeof InputMessageRole>;
export {
  InputMessageRole as ConversationsItemsListDataRole,
  InputMessageRole as DataRole,
  InputMessageRole as ResponseBodyRole,
};

/**
 * Content is either bare text or a list of parts, so "hello" and an array are both valid. Check
 * with Array.isArray before iterating, because looping over a string yields its characters.
 */
export const InputMessageContents = union(string, list(components.InputMessageContent));
export type InputMessageContents = ValueOf<typeof InputMessageContents>;
export {
  InputMessageContents as Content,
  InputMessageContents as ConversationsItemsListDataContent,
  InputMessageContents as DataContent,
};

/**
 * The type tag is optional, so code that switches on type must also treat undefined as a possible
 * message. Being both optional and nullable, response_id and metadata can be absent, null or set.
 */
export const InputMessageItem = object({
  type: optional(literal("message")),
  role: InputMessageRole,
  content: InputMessageContents,
  status: optional(components.Status),
  id: string,
  response_id: optional(nullable(string)),
  metadata: optional(nullable(map(string))),
});
export interface InputMessageItem extends ValueOf<typeof InputMessageItem> {}
export {
  InputMessageItem as ConversationsItemsListDataInputMessageItem,
  InputMessageItem as DataInputMessageItem,
};

/**
 * InputMessageItem is the one member declared locally. A kind of item added here becomes possible
 * in create, retrieve and list results together, so consumers need a branch for it.
 */
export const ConversationItem = union(
  components.ComputerToolCallWithId,
  components.CodeInterpreterToolCallWithId,
  components.OutputMessageWithId,
  components.OutputAudioItemWithId,
  components.FunctionToolCallWithId,
  components.LocalShellCallWithId,
  components.ShellCallWithId,
  components.MCPApprovalRequestWithId,
  components.MCPToolCallWithId,
  components.CustomToolCallWithId,
  components.FileSearchToolCallWithId,
  components.ComputerToolCallOutputWithId,
  components.WebSearchToolCallWithId,
  components.FunctionToolCallOutputWithId,
  components.ImageGenerationCallWithId,
  components.ShellCallOutputWithId,
  components.MCPListToolsWithId,
  components.MCPApprovalResponseWithId,
  components.CustomToolCallOutputWithId,
  InputMessageItem,
  components.ReasoningWithId,
  components.LocalShellCallOutputWithId,
  components.ResponseCompactionItemWithId,
  components.ItemReferenceWithId,
);
export type ConversationItem = ValueOf<typeof ConversationItem>;
export {
  ConversationItem as ConversationsItemsCreateData,
  ConversationItem as ConversationsItemsRetrieveResponseBody,
  ConversationItem as Data,
};

/**
 * Creating items answers with this same envelope, so the new items are read from data even when
 * just one was sent. Here last_id is a required string, whereas the object tag may be missing.
 */
export const ConversationItemList = object({
  object: optional(literal("list")),
  data: list(ConversationItem),
  has_more: boolean,
  last_id: string,
});
export interface ConversationItemList extends ValueOf<typeof ConversationItemList> {}
export {
  ConversationItemList as ConversationsItemsCreateResponseBody,
  ConversationItemList as ConversationsItemsListResponseBody,
};
