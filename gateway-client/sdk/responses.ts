import { llmResponsesCancel } from "../funcs/llmResponsesCancel.ts";
import { llmResponsesCompact } from "../funcs/llmResponsesCompact.ts";
import { llmResponsesCreate } from "../funcs/llmResponsesCreate.ts";
import { llmResponsesDelete } from "../funcs/llmResponsesDelete.ts";
import { llmResponsesGet } from "../funcs/llmResponsesGet.ts";
import { llmResponsesList } from "../funcs/llmResponsesList.ts";
import { llmResponsesListInputItems } from "../funcs/llmResponsesListInputItems.ts";
import { llmResponsesUpdate } from "../funcs/llmResponsesUpdate.ts";
import { llmResponsesWake } from "../funcs/llmResponsesWake.ts";
import { group } from "../lib/group.ts";

/** Answers of models, the heart of the API. */
export class Responses extends group({
  create: llmResponsesCreate,
  get: llmResponsesGet,
  list: llmResponsesList,
  update: llmResponsesUpdate,
  delete: llmResponsesDelete,
  cancel: llmResponsesCancel,
  wake: llmResponsesWake,
  listInputItems: llmResponsesListInputItems,
  compact: llmResponsesCompact,
}) {}

export { CreateAcceptEnum } from "../funcs/llmResponsesCreate.ts";
export { GetAcceptEnum } from "../funcs/llmResponsesGet.ts";
