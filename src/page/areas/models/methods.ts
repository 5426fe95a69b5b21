import type {
  HarnessProviderApi,
  HarnessProviderModel,
  HarnessProviderSettings,
} from "../../../shared/models/harness-provider.ts";

/** What the person enters; a blank key keeps the one that is stored. */
export interface ProviderDraft {
  /** Absent for a new provider. */
  id?: string;
  name: string;
  baseUrl: string;
  api: HarnessProviderApi;
  apiKey: string;
  clearApiKey: boolean;
  models: HarnessProviderModel[];
}

declare module "../../host/methods.ts" {
  interface HostMethods {
    "harness/providers/list": { params: undefined; answer: HarnessProviderSettings };
    "harness/providers/save": { params: { provider: ProviderDraft }; answer: HarnessProviderSettings };
    "harness/providers/delete": { params: { providerId: string }; answer: HarnessProviderSettings };
  }
}
