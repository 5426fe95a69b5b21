import { llmConversationsCreate } from "../funcs/llmConversationsCreate.ts";
import { llmConversationsCreateItems } from "../funcs/llmConversationsCreateItems.ts";
import { llmConversationsDelete } from "../funcs/llmConversationsDelete.ts";
import { llmConversationsDeleteItem } from "../funcs/llmConversationsDeleteItem.ts";
import { llmConversationsDeleteItems } from "../funcs/llmConversationsDeleteItems.ts";
import { llmConversationsGet } from "../funcs/llmConversationsGet.ts";
import { llmConversationsGetItem } from "../funcs/llmConversationsGetItem.ts";
import { llmConversationsList } from "../funcs/llmConversationsList.ts";
import { llmConversationsListItems } from "../funcs/llmConversationsListItems.ts";
import { llmConversationsUpdate } from "../funcs/llmConversationsUpdate.ts";
import { group } from "../lib/group.ts";

/** Conversations that the gateway keeps, and their items. */
export class Conversations extends group({
  create: llmConversationsCreate,
  list: llmConversationsList,
  get: llmConversationsGet,
  update: llmConversationsUpdate,
  delete: llmConversationsDelete,
  listItems: llmConversationsListItems,
  createItems: llmConversationsCreateItems,
  deleteItems: llmConversationsDeleteItems,
  getItem: llmConversationsGetItem,
  deleteItem: llmConversationsDeleteItem,
}) {}
