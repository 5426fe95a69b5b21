import { llmBatchesCancel } from "../funcs/llmBatchesCancel.ts";
import { llmBatchesCreate } from "../funcs/llmBatchesCreate.ts";
import { llmBatchesGet } from "../funcs/llmBatchesGet.ts";
import { llmBatchesList } from "../funcs/llmBatchesList.ts";
import { group } from "../lib/group.ts";

/** Requests that are answered together, later and cheaper. */
export class Batches extends group({
  create: llmBatchesCreate,
  list: llmBatchesList,
  get: llmBatchesGet,
  cancel: llmBatchesCancel,
}) {}
