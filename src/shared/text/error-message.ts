import { t } from "../language/ui-language.ts";
import { cutText } from "./cut-text.ts";

/** What git's hooks say when they refuse a commit fits in. */
const LONGEST = 70_000;

/** The window shows an error as a whole, and a server can say anything in one: drawing it could take minutes. */
export const drawableError = (message: string) => cutText(message, LONGEST);

/** The message of a caught value, or a general one when it has none. */
export function errorMessage(error: unknown): string {
  // Thrown when all addresses of a host have failed; the reasons are inside.
  if (error instanceof AggregateError && error.message === "") return errorMessage(error.errors[0]);
  const message = error instanceof Error ? error.message : error;
  // These system errors are in English, so they get a translated message.
  if (typeof message === "string" && message.startsWith("ENOSPC")) return diskFullMessage();
  if (typeof message === "string" && message.startsWith("EROFS")) return readOnlyDiskMessage();
  if (typeof message !== "string" || message === "") return t("Erro desconhecido.", "Unknown error.");
  return drawableError(message);
}

export const diskFullMessage = () => t("O disco está cheio.", "The disk is full.");
export const readOnlyDiskMessage = () =>
  t("O disco só pode ser lido: nada é gravado nele.", "The disk is read-only: nothing can be written to it.");

/** The message when a server refused a request with `status`. */
export function httpStatusMessage(status: number): string {
  if (status === 401 || status === 403) {
    return t(
      "Credencial inválida ou sem permissão para este endpoint.",
      "Invalid credential or insufficient permission for this endpoint.",
    );
  }
  if (status === 404) {
    return t(
      "Endpoint não encontrado (404). Confira a URL base.",
      "Endpoint not found (404). Check the Base URL.",
    );
  }
  if (status >= 500) {
    return t(
      `O servidor retornou um erro (${status}). Tente novamente em instantes.`,
      `The server returned an error (${status}). Try again shortly.`,
    );
  }
  return t(`Falha na requisição (${status}).`, `Request failed (${status}).`);
}
