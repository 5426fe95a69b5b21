/*
 * Turns failures of account operations into codes, and codes into sentences in Portuguese or
 * English. Code that fails throws an `AccountError`; whoever catches something passes it on as it
 * is, and the functions here narrow it with `instanceof`, so that an unexpected error still gets a
 * general sentence. Sign-in and the check of a stored session each have their own switch, because
 * the same code means something different to the person in each. `endsSession` reads the same
 * codes to decide whether the stored credential must go.
 */
import { t } from "../../shared/language/ui-language.ts";

type AccountFailureCode =
  | "invalid-server-url"
  | "network"
  | "device-authorization-rejected"
  | "invalid-device-response"
  | "browser-unavailable"
  | "access-denied"
  | "expired"
  | "token-rejected"
  | "unauthorized"
  | "session-validation-failed"
  | "invalid-session-response";

/** A failed sign-in, or a failed check by the gateway's account service. */
export class AccountError extends Error {
  readonly code: AccountFailureCode;
  /** The server's reason, shortened. */
  readonly detail: string;

  /**
   * `message` joins both parts, as in "network: detail", and is the bare code when there is no
   * detail.
   */
  constructor(code: AccountFailureCode, detail = "") {
    super(detail ? `${code}: ${detail}` : code);
    this.code = code;
    this.detail = detail;
  }
}

/** Thrown when a newer operation has taken over; never shown. */
export class Superseded extends Error {}

/** The message for a failed sign-in. */
export function signInMessage(failure: unknown): string {
  // An error of another kind loses its own message here: it gets the default text and no server
  // reason.
  const { code, detail } = failure instanceof AccountError ? failure : { code: null, detail: "" };
  // An empty detail makes this an empty string, so nothing is appended. Otherwise the leading
  // space separates the two sentences.
  const said = detail && ` ${t("O servidor respondeu:", "The server answered:")} ${detail}`;
  return signInText(code) + said;
}

function signInText(code: AccountFailureCode | null): string {
  switch (code) {
    case "invalid-server-url":
      return t("URL do servidor inválida.", "Invalid Server URL.");
    case "browser-unavailable":
      return t("Não foi possível abrir o navegador.", "Couldn't open the browser.");
    case "access-denied":
      return t(
        "A solicitação de acesso foi negada no navegador.",
        "The sign-in request was denied in the browser.",
      );
    case "expired":
      return t(
        "O código de acesso expirou. Inicie o acesso novamente.",
        "The sign-in code expired. Start sign-in again.",
      );
    // During sign-in these codes concern a session that was only just issued, so the text blames
    // the server's answer and doesn't speak of an expired session.
    case "unauthorized":
    case "session-validation-failed":
    case "invalid-session-response":
      return t(
        "O servidor emitiu uma sessão que não pôde ser validada.",
        "The server issued a session that couldn't be validated.",
      );
    // Takes "network", "device-authorization-rejected", "invalid-device-response",
    // "token-rejected" and null.
    default:
      return t(
        "Não foi possível concluir o acesso. Tente novamente.",
        "Couldn't complete sign-in. Try again.",
      );
  }
}

/**
 * Published beside the text of `signInMessage`. "expired-code" is the sign-in code running out,
 * unlike the "expired-session" that is published when a stored credential is cleared with an
 * error.
 */
export function signInFailureKind(failure: unknown): "expired-code" | "denied" | "generic" {
  const code = failure instanceof AccountError ? failure.code : null;
  if (code === "expired") return "expired-code";
  return code === "access-denied" ? "denied" : "generic";
}

/** The message when the stored session could not be confirmed. */
export function sessionCheckMessage(failure: unknown): string {
  // The two codes whose texts ask for a new sign-in are the ones for which `endsSession` is true.
  // Keep both in step.
  switch (failure instanceof AccountError ? failure.code : null) {
    case "invalid-server-url":
      return t("URL do servidor inválida.", "Invalid Server URL.");
    case "unauthorized":
      return sessionExpiredText();
    case "invalid-session-response":
      return t(
        "Sua sessão não está mais ativa. Entre novamente.",
        "Your session is no longer active. Sign in again.",
      );
    case "session-validation-failed":
      return t("Não foi possível validar a sessão.", "Couldn't validate the session.");
    default:
      return t("Não foi possível contatar o servidor.", "Couldn't reach the server.");
  }
}

/** Whether the server no longer knows the session; false when it could not answer. */
export const endsSession = (failure: unknown): boolean =>
  failure instanceof AccountError &&
  (failure.code === "unauthorized" || failure.code === "invalid-session-response");

export const sessionExpiredText = () =>
  t("Sua sessão expirou. Entre novamente.", "Your session has expired. Sign in again.");

/**
 * Used in place of `sessionExpiredText` when the refused credential had no session cookie.
 */
export const apiKeyRejectedText = () =>
  t(
    "A chave de API foi recusada. Configure uma chave válida.",
    "The API key was rejected. Configure a valid key.",
  );
