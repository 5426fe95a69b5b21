import { GatewayError } from "../../host/gateway/gateway-error.ts";
import { t } from "../../shared/language/ui-language.ts";
import { errorMessage } from "../../shared/text/error-message.ts";

/** Why the gateway's models could not be listed, for a person who is checking server and account. */
export function modelListMessage(error: unknown): string {
  const reason = (error as Error).cause;
  if (!(reason instanceof GatewayError)) return errorMessage(error);
  const { detail } = reason;
  if (detail.kind !== "http") {
    return t("Não foi possível conectar ao endpoint.", "Couldn't connect to the endpoint.");
  }
  switch (detail.status) {
    case 401:
    case 403:
      return t(
        "A credencial foi recusada. Entre novamente ou verifique a chave de API.",
        "The credential was rejected. Sign in again or check the API key.",
      );
    case 404:
      return t("Endpoint não encontrado (404).", "Endpoint not found (404).");
    // The server answered, but not with a list.
    case 200:
      return errorMessage(error);
    default:
      return t(`O servidor respondeu ${detail.status}.`, `The server answered ${detail.status}.`);
  }
}
