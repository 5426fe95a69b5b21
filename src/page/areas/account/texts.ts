import { count, text } from "../../ui/text.ts";

export const texts = {
  title: () => text("Acesso e servidor", "Access and server"),
  account: () => text("Conta", "Account"),
  signedOut: () => text("Você não entrou em nenhuma conta.", "You are not signed in."),
  signedOutHelp: () =>
    text(
      "O agente responde depois que você entrar ou usar uma chave de API.",
      "The agent answers once you sign in or use an API key.",
    ),
  withApiKey: () => text("Você usa uma chave de API.", "You use an API key."),
  signIn: () => text("Entrar com sua conta", "Sign in with your account"),
  signOut: () => text("Sair da conta", "Log out"),
  dropKey: () => text("Remover a chave", "Remove the key"),
  preparing: () => text("Preparando a entrada…", "Preparing the sign-in…"),
  confirmCode: () =>
    text(
      "Confirme este código na página que se abriu no navegador:",
      "Confirm this code on the page that opened in your browser:",
    ),
  openAgain: () => text("Abrir a página de novo", "Open the page again"),
  cancel: () => text("Cancelar", "Cancel"),

  apiKey: () => text("Chave de API", "API key"),
  apiKeyHelp: () =>
    text(
      "Substitui a conta. A chave é testada antes de ser guardada.",
      "Takes the account’s place. The key is tested before it is kept.",
    ),
  useKey: () => text("Usar esta chave", "Use this key"),

  server: () => text("Servidor", "Server"),
  address: () => text("Endereço", "Address"),
  addressHelp: () =>
    text(
      "Mudar para outro servidor encerra o acesso atual.",
      "Changing to another server ends the present access.",
    ),
  verification: () => text("Página de confirmação", "Confirmation page"),
  verificationHelp: () => text("Vazio: a do servidor.", "Empty: the server’s own."),
  save: () => text("Guardar", "Save"),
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
