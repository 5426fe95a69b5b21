import type { HarnessProviderApi } from "../../../shared/models/harness-provider.ts";
import { text } from "../../ui/text.ts";

export const texts = {
  title: () => text("Modelos e provedores", "Models and providers"),
  intro: () =>
    text(
      "Os modelos da sua conta aparecem sozinhos. Aqui você acrescenta os de outro lugar: um serviço com chave própria, ou um servidor neste computador.",
      "The models of your account appear by themselves. Here you add those of another place: a service with a key of its own, or a server on this computer.",
    ),
  add: () => text("Adicionar provedor", "Add a provider"),
  edit: () => text("Editar", "Edit"),
  delete: () => text("Excluir…", "Delete…"),
  deleteTitle: (name: string) => text(`Excluir ${name}?`, `Delete ${name}?`),
  deleteDetail: () =>
    text(
      "Os modelos dele deixam de aparecer, e a chave guardada é apagada.",
      "Its models are no longer offered, and the stored key is deleted.",
    ),
  deleteNow: () => text("Excluir", "Delete"),
  cancel: () => text("Cancelar", "Cancel"),
  save: () => text("Salvar", "Save"),
  tryAgain: () => text("Tentar de novo", "Try again"),

  name: () => text("Nome", "Name"),
  address: () => text("Endereço", "Address"),
  addressHelp: () =>
    text(
      "A base das chamadas, como http://localhost:8080/v1",
      "Where calls begin, such as http://localhost:8080/v1",
    ),
  protocol: () => text("Protocolo", "Protocol"),
  protocols: {
    "openai-responses": "OpenAI Responses",
    "openai-completions": "OpenAI Chat Completions",
    "anthropic-messages": "Anthropic Messages",
  } satisfies Record<HarnessProviderApi, string>,
  key: () => text("Chave de API", "API key"),
  keyHelp: () =>
    text("Deixe vazio se o servidor não pede uma.", "Leave it empty if the server does not ask for one."),
  keyStored: () =>
    text("Uma chave está guardada. Vazio, o campo a mantém.", "A key is stored. An empty field keeps it."),
  clearKey: () => text("Apagar a chave guardada", "Delete the stored key"),

  models: () => text("Modelos", "Models"),
  modelId: () => text("Nome no provedor", "Name at the provider"),
  context: () => text("Contexto, em tokens", "Context, in tokens"),
  answer: () => text("Resposta, em tokens", "Answer, in tokens"),
  images: () => text("Lê imagens", "Reads images"),
  addModel: () => text("Adicionar modelo", "Add a model"),
  removeModel: (id: string) => text(`Retirar ${id || "o modelo"}`, `Remove ${id || "the model"}`),
};
