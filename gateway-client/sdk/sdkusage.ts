import { llmUsageClassify } from "../funcs/llmUsageClassify.ts";
import { llmUsageCompletions } from "../funcs/llmUsageCompletions.ts";
import { llmUsageConversations } from "../funcs/llmUsageConversations.ts";
import { llmUsageCosts } from "../funcs/llmUsageCosts.ts";
import { llmUsageEmbeddings } from "../funcs/llmUsageEmbeddings.ts";
import { llmUsageExtract } from "../funcs/llmUsageExtract.ts";
import { llmUsageFiles } from "../funcs/llmUsageFiles.ts";
import { llmUsageResponses } from "../funcs/llmUsageResponses.ts";
import { llmUsageVectorStores } from "../funcs/llmUsageVectorStores.ts";
import { group } from "../lib/group.ts";

/** The use of models, over time. */
export class SDKUsage extends group({
  completions: llmUsageCompletions,
  responses: llmUsageResponses,
  conversations: llmUsageConversations,
  embeddings: llmUsageEmbeddings,
  extract: llmUsageExtract,
  classify: llmUsageClassify,
  vectorStores: llmUsageVectorStores,
  files: llmUsageFiles,
  costs: llmUsageCosts,
}) {}
