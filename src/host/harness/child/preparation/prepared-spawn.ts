import type { ModelChoice } from "../../../../shared/models/model-choice.ts";

/** One model that a harness child can use. */
export interface HarnessModelSelection {
  selector: string;
  providerId: string;
  modelId: string;
  contextWindow: number;
}

/** Everything needed to start a harness child; later changes of settings don't alter it. */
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

/** The prepared start with the engine's additions. */
export interface HarnessSpawn extends PreparedHarnessSpawn {
  /** Set only for a subagent's child; otherwise the session's mode decides. */
  tools?: string[];
  systemPrompt?: string;
  thoughtLevel?: string;
  instructions?: string;
}
