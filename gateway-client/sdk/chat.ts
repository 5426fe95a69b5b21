import { llmChatCreateChat } from "../funcs/llmChatCreateChat.ts";
import { llmChatStream } from "../funcs/llmChatStream.ts";
import { group } from "../lib/group.ts";

/** Chat completions; `Responses` is their successor. */
export class Chat extends group({
  createChat: llmChatCreateChat,
  stream: llmChatStream,
}) {}
