import { llmExtractCreateSchema } from "../funcs/llmExtractCreateSchema.ts";
import { llmExtractDeleteSchema } from "../funcs/llmExtractDeleteSchema.ts";
import { llmExtractExtract } from "../funcs/llmExtractExtract.ts";
import { llmExtractExtractWithSchema } from "../funcs/llmExtractExtractWithSchema.ts";
import { llmExtractGetSchema } from "../funcs/llmExtractGetSchema.ts";
import { llmExtractUpdateSchema } from "../funcs/llmExtractUpdateSchema.ts";
import { group } from "../lib/group.ts";

/** Data taken out of documents. */
export class ExtractT extends group({
  extract: llmExtractExtract,
  extractWithSchema: llmExtractExtractWithSchema,
  createSchema: llmExtractCreateSchema,
  getSchema: llmExtractGetSchema,
  updateSchema: llmExtractUpdateSchema,
  deleteSchema: llmExtractDeleteSchema,
}) {}
