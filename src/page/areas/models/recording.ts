import type { PublicHarnessProvider } from "../../../shared/models/harness-provider.ts";
import { record, shellAfter } from "../../host/recording.ts";

const local: PublicHarnessProvider = {
  id: "user-estufa-0a1b2c3d",
  name: "Estufa",
  baseUrl: "http://localhost:8080/v1",
  api: "openai-completions",
  models: [
    { id: "muda-7b", name: "muda-7b", contextWindow: 32_000, maxTokens: 4096 },
    { id: "broto-vision", name: "Broto", contextWindow: 128_000, maxTokens: 8192, supportsImages: true },
  ],
  hasApiKey: true,
};

/** One provider of the person's own, and room for more; new sessions begin with its model. */
export const providers = record({
  settings: { model: `${local.id}/muda-7b` },
  answers: {
    "harness/providers/list": { providers: [local] },
    "harness/providers/save": ({ provider }) => {
      if (provider.name.trim() === "") throw new Error("Informe um nome para o provedor.");
      const { apiKey, clearApiKey: _, ...kept } = provider;
      return { providers: [local, { ...kept, id: "user-new", hasApiKey: apiKey !== "" }] };
    },
    "harness/providers/delete": { providers: [] },
  },
  later: [shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "settings", page: "models" } })],
});

/** Another window adds a model once `isChanged` is set. As the host does, saving refuses what was based on the old one. */
const elsewhere = () => {
  const { isChanged } = globalThis as { isChanged?: true };
  const added = { id: "novo-1b", name: "novo-1b", contextWindow: 32_000, maxTokens: 4096 };
  return { ...local, models: [...local.models, ...(isChanged ? [added] : [])] };
};

export const changedElsewhere = record({
  answers: {
    "harness/providers/list": () => ({ providers: [elsewhere()] }),
    "harness/providers/save": ({ provider: { seen, name } }) => {
      if (seen?.models.length !== elsewhere().models.length) throw new Error("Mudou em outra janela.");
      return { providers: [{ ...elsewhere(), name }] };
    },
  },
  later: providers.later ?? [],
});
