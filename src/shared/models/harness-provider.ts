import type { ThoughtLevel } from "./model-choice.ts";

export const HARNESS_PROVIDER_APIS = [
  "openai-responses",
  "openai-completions",
  "anthropic-messages",
] as const;
export type HarnessProviderApi = (typeof HARNESS_PROVIDER_APIS)[number];

export interface HarnessProviderModel {
  id: string;
  name: string;
  contextWindow: number;
  maxTokens: number;
  thoughtLevels?: ThoughtLevel[];
  /** Absent when unknown. */
  supportsImages?: boolean;
}

/** A model provider of the person's own, without its key. */
export interface PublicHarnessProvider {
  id: string;
  name: string;
  baseUrl: string;
  api: HarnessProviderApi;
  models: HarnessProviderModel[];
  hasApiKey: boolean;
}

export interface HarnessProviderSettings {
  providers: PublicHarnessProvider[];
}

/**
 * Whether the model belongs to one of the person's own providers, even a deleted one; the gateway does not know
 * these.
 */
export const isCustomModel = (model: string) => /^user-[a-z0-9-]+\//.test(model);
