import type { ModelChoice } from "../../../../shared/models/model-choice.ts";

/** One model that a harness child can use. */
export interface HarnessModelSelection {
  selector: string;
  providerId: string;
  modelId: string;
  contextWindow: number;
}

/** Everything a harness child is started with; a snapshot that later changes of settings never alter. */
export interface PreparedHarnessSpawn {
  runtimeDir: string;
  agentDir: string;
  sessionDir: string;
  configFile: string;
  modelsFile: string;
  connectorsDir: string;
  mcpFile: string;
  /** The selector that is recorded as the session's model. */
  modelId: string;
  providerId: string;
  providerModelId: string;
  contextWindow: number;
  /** Keys of the user's own model providers, by variable name. Never log them. */
  environment: Record<string, string>;
  modelSelections: HarnessModelSelection[];
  modelChoices: ModelChoice[];
  systemPromptFile?: string;
}

/** What the engine adds before it starts the child. */
export interface HarnessSpawn extends PreparedHarnessSpawn {
  /** Set for a subagent's child only; without it the session's mode decides. */
  tools?: string[];
  systemPrompt?: string;
  thoughtLevel?: string;
  instructions?: string;
}
