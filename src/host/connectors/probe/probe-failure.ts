import { t } from "../../../shared/language/ui-language.ts";
import type { HttpAnswer } from "../../http/http-exchange.ts";

/** Why a server did not tell its tools, in words for a person. */
export class ProbeFailure extends Error {
  override name = "ProbeFailure";
  readonly status: number | undefined;
  readonly authRequired: boolean;
  readonly resourceMetadataUrl: string | undefined;

  constructor(
    message: string,
    details: { status?: number; authRequired?: boolean; resourceMetadataUrl?: string | undefined } = {},
  ) {
    super(message);
    this.status = details.status;
    this.authRequired = details.authRequired ?? false;
    this.resourceMetadataUrl = details.resourceMetadataUrl;
  }
}

/** For an answer that is no success. */
export function statusFailure({ status, headers }: HttpAnswer): ProbeFailure {
  if (status === 401) {
    return new ProbeFailure(t("O servidor exige autenticação.", "The server requires authentication."), {
      status,
      authRequired: true,
      resourceMetadataUrl: resourceMetadataFromChallenge(headers["www-authenticate"]),
    });
  }
  if (status === 403) {
    const message = t("O servidor recusou a credencial (403).", "The server refused the credential (403).");
    return new ProbeFailure(message, { status });
  }
  const answered = t(`O servidor respondeu ${status}.`, `The server answered ${status}.`);
  // Redirects are not followed, since only the address that the person entered may get the request; but they may want
  // to enter this one.
  const { location } = headers;
  const hint = location && t(`Ele indica este endereço: ${location}`, `It names this address: ${location}`);
  return new ProbeFailure(hint ? `${answered}\n${hint}` : answered, { status });
}

/** The address that describes the server's sign-in, as the refusal names it. */
function resourceMetadataFromChallenge(challenge: string | undefined): string | undefined {
  const [, quoted, bare] = /\bresource_metadata\s*=\s*(?:"([^"]*)"|([^\s,]+))/i.exec(challenge ?? "") ?? [];
  return quoted ?? bare;
}

export const commandNotFound = (command: string) =>
  t(`Comando não encontrado: ${command}`, `Command not found: ${command}`);

export const noCommand = () =>
  new ProbeFailure(t("O servidor não tem comando.", "The server has no command."));

export const noUrl = () => new ProbeFailure(t("O servidor não tem URL.", "The server has no URL."));

export const answerTooLarge = () =>
  new ProbeFailure(
    t("A resposta do servidor excede o limite seguro.", "The server's response exceeds the safe limit."),
  );

export const streamTooLarge = () =>
  new ProbeFailure(
    t("O fluxo de eventos excede o limite seguro.", "The event stream exceeds the safe limit."),
  );

export const asksTooMuch = () =>
  new ProbeFailure(
    t("O servidor faz solicitações demais.", "The server makes too many requests of its own."),
  );
