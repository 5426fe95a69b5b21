import { llmPromptsCreate } from "../funcs/llmPromptsCreate.ts";
import { llmPromptsCreateVersion } from "../funcs/llmPromptsCreateVersion.ts";
import { llmPromptsDelete } from "../funcs/llmPromptsDelete.ts";
import { llmPromptsGet } from "../funcs/llmPromptsGet.ts";
import { llmPromptsGetVersion } from "../funcs/llmPromptsGetVersion.ts";
import { llmPromptsList } from "../funcs/llmPromptsList.ts";
import { llmPromptsListVersions } from "../funcs/llmPromptsListVersions.ts";
import { llmPromptsRollback } from "../funcs/llmPromptsRollback.ts";
import { llmPromptsUpdate } from "../funcs/llmPromptsUpdate.ts";
import { group } from "../lib/group.ts";

/** Prompts with their versions. */
export class Prompts extends group({
  create: llmPromptsCreate,
  list: llmPromptsList,
  get: llmPromptsGet,
  update: llmPromptsUpdate,
  delete: llmPromptsDelete,
  createVersion: llmPromptsCreateVersion,
  listVersions: llmPromptsListVersions,
  getVersion: llmPromptsGetVersion,
  rollback: llmPromptsRollback,
}) {}
