/*
 * Lists the strings that two query parameters accept: extra parts to include in an answer, and a
 * state to filter by. Each key is a name for use in code, while the string beside it is the value.
 */
import { enumeration, type InputOf } from "../../lib/schema.ts";

/**
 * The dots belong to one flat string: `MessageInputImageImageUrl` is
 * "message.input_image.image_url", not a nested object.
 */
export const Include = enumeration({
  WebSearchCallActionSources: "web_search_call.action.sources",
  CodeInterpreterCallOutputs: "code_interpreter_call.outputs",
  ComputerCallOutputOutputImageUrl: "computer_call_output.output.image_url",
  FileSearchCallResults: "file_search_call.results",
  MessageInputImageImageUrl: "message.input_image.image_url",
  MessageOutputTextLogprobs: "message.output_text.logprobs",
  ReasoningEncryptedContent: "reasoning.encrypted_content",
});
export type Include = InputOf<typeof Include>;
export { Include as QueryParamInclude };

export const Filter = enumeration({
  InProgress: "in_progress",
  Completed: "completed",
  Failed: "failed",
  Cancelled: "cancelled",
});
export type Filter = InputOf<typeof Filter>;
export { Filter as QueryParamFilter };
