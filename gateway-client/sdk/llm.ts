import { group } from "../lib/group.ts";
import { Batches } from "./batches.ts";
import { Chat } from "./chat.ts";
import { Classify } from "./classify.ts";
import { Conversations } from "./conversations.ts";
import { Embeddings } from "./embeddings.ts";
import { Evals } from "./evals.ts";
import { ExtractT } from "./extract.ts";
import { Feedback } from "./feedback.ts";
import { Files } from "./files.ts";
import { FineTuning } from "./finetuning.ts";
import { Images } from "./images.ts";
import { McpVault } from "./mcpvault.ts";
import { MemoryStores } from "./memorystores.ts";
import { Models } from "./models.ts";
import { Prompts } from "./prompts.ts";
import { Responses } from "./responses.ts";
import { SDKUsage } from "./sdkusage.ts";
import { Skills } from "./skills.ts";
import { Speech } from "./speech.ts";
import { VectorStores } from "./vectorstores.ts";

/** Models and all that goes with them. */
export class Llm extends group({
  batches: Batches,
  chat: Chat,
  conversations: Conversations,
  embeddings: Embeddings,
  evals: Evals,
  feedback: Feedback,
  files: Files,
  fineTuning: FineTuning,
  images: Images,
  mcpVault: McpVault,
  memoryStores: MemoryStores,
  models: Models,
  prompts: Prompts,
  responses: Responses,
  speech: Speech,
  usage: SDKUsage,
  classify: Classify,
  extract: ExtractT,
  skills: Skills,
  vectorStores: VectorStores,
}) {}
