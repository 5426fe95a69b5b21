/*
 * Holds the wording for the page where a person adds, edits and deletes model providers. Most
 * entries are functions that pass a Portuguese and an English wording to `text` at each call, so
 * nothing is chosen when the module loads. The protocol names are plain strings instead, because
 * they read the same in both languages. `satisfies` ties their keys to `HarnessProviderApi`, so a
 * protocol added there without a name here fails type checking.
 */
import type { HarnessProviderApi } from "../../../shared/models/harness-provider.ts";
import { text } from "../../language.ts";

export const texts = {
  title: () => text("Modelos e provedores", "Models and providers"),
  ofAccount: () =>
    text("Os modelos da sua conta já estão disponíveis.", "Your account's models are already available."),
  intro: () =>
    text(
      "Adicione aqui, para o agente, modelos de outros provedores ou de um servidor neste computador. O Chat usa os da conta.",
      "For the agent, add models from other providers or a server on this computer. Chats use your account's.",
    ),
  add: () => text("Adicionar provedor", "Add a provider"),
  edit: () => text("Editar", "Edit"),
  delete: () => text("Excluir…", "Delete…"),
  // There is no fallback for an empty name, which would leave a gap before the question mark.
  deleteTitle: (name: string) => text(`Excluir ${name}?`, `Delete ${name}?`),
  deleteDetail: () =>
    text(
      "Os modelos dele deixam de aparecer, e a chave salva é apagada.",
      "Its models are no longer offered, and the saved key is deleted.",
    ),
  deleteNow: () => text("Excluir", "Delete"),
  cancel: () => text("Cancelar", "Cancel"),
  use: () => text("Usar nas novas sessões", "Use in new sessions"),
  isUsed: () => text("Em uso nas novas sessões", "Used in new sessions"),
  save: () => text("Salvar", "Save"),
  tryAgain: () => text("Tentar novamente", "Try again"),

  name: () => text("Nome", "Name"),
  address: () => text("URL base", "Base URL"),
  addressHelp: () => text("Por exemplo, http://localhost:8080/v1", "For example, http://localhost:8080/v1"),
  protocol: () => text("Protocolo", "Protocol"),
  protocols: {
    "openai-responses": "OpenAI Responses",
    "openai-completions": "OpenAI Chat Completions",
    "anthropic-messages": "Anthropic Messages",
  } satisfies Record<HarnessProviderApi, string>,
  key: () => text("Chave de API", "API key"),
  keyHelp: () =>
    text("Deixe em branco se o servidor não pedir uma.", "Leave it blank if the server doesn't ask for one."),
  keyStored: () =>
    text(
      "Já existe uma chave salva. Deixe em branco para mantê-la.",
      "A key is already saved. Leave it blank to keep it.",
    ),
  // A blank key field means that the saved key stays, so removing it needs a choice of its own.
  clearKey: () => text("Remover a chave salva", "Remove the saved key"),

  models: () => text("Modelos", "Models"),
  modelId: () => text("ID do modelo", "Model ID"),
  context: () => text("Contexto, em tokens", "Context, in tokens"),
  answer: () => text("Máximo de tokens na resposta", "Maximum output tokens"),
  images: () => text("Aceita imagens", "Accepts images"),
  efforts: () => text("Raciocínio", "Reasoning"),
  usualEffort: () => text("padrão do provedor", "the provider's default"),
  addModel: () => text("Adicionar modelo", "Add a model"),
  // The id can be an empty string, so `||` is needed where `??` would keep it: "" gives "Remove
  // the model", and "muda-7b" gives "Remove muda-7b".
  removeModel: (id: string) => text(`Remover ${id || "o modelo"}`, `Remove ${id || "the model"}`),
};
