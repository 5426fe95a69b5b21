import { count, text } from "../../language.ts";

export const texts = {
  title: () => text("Acesso e servidor", "Access and server"),
  account: () => text("Conta", "Account"),
  signedOut: () => text("Você não entrou em nenhuma conta.", "You are not signed in."),
  signedOutHelp: () =>
    text(
      "O agente responde depois que você entrar, usar uma chave de API ou adicionar um provedor de modelos.",
      "The agent answers once you sign in, use an API key or add a model provider.",
    ),
  withApiKey: () => text("Você usa uma chave de API.", "You use an API key."),
  withPracticeKey: () => text("Chave de prática, sem custo.", "Practice key, free of charge."),
  signIn: () => text("Entrar com sua conta", "Sign in with your account"),
  signOut: () => text("Sair da conta", "Log out"),
  dropKey: () => text("Remover a chave", "Remove the key"),
  dropKeyTitle: () => text("Remover a chave de API?", "Remove the API key?"),
  dropKeyDetail: () =>
    text(
      "Para usá-la de novo, você precisará digitá-la outra vez.",
      "To use it again, you will have to type it in again.",
    ),
  preparing: () => text("Preparando o acesso…", "Preparing the sign-in…"),
  confirmCode: () =>
    text(
      "Confirme este código na página que abriu no navegador:",
      "Confirm this code on the page that opened in your browser:",
    ),
  openAgain: () => text("Abrir a página de novo", "Open the page again"),
  cancel: () => text("Cancelar", "Cancel"),

  apiKey: () => text("Chave de API", "API key"),
  apiKeyHelp: () =>
    text(
      "Substitui a conta. A chave é testada antes de ser salva.",
      "Replaces your account. The key is tested before it is saved.",
    ),
  useKey: () => text("Usar esta chave", "Use this key"),

  server: () => text("Servidor", "Server"),
  address: () => text("URL base", "Base URL"),
  addressHelp: () =>
    text(
      "Ao trocar de servidor, você sai da conta atual. Deixe em branco para usar o endereço padrão.",
      "Switching servers signs you out. Leave it blank to use the default address.",
    ),
  verification: () => text("Página de confirmação", "Confirmation page"),
  verificationHelp: () =>
    text("Deixe em branco para usar a do servidor.", "Leave it blank to use the server's own."),
  save: () => text("Salvar", "Save"),
  connection: () => text("Conexão", "Connection"),
  test: () => text("Testar", "Test"),
  testing: () => text("Testando…", "Testing…"),
  works: (models: number) =>
    count(
      models,
      ["Funciona: 1 modelo disponível.", "It works: 1 model available."],
      [`Funciona: ${models} modelos disponíveis.`, `It works: ${models} models available.`],
    ),
};
