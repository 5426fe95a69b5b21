/*
 * Gives failed gateway requests one error type, decides which failures are worth repeating, and
 * words them for people. The detail of a `GatewayError` drives all of this: the constructor
 * derives the message from it, `withRetry` asks it whether another attempt makes sense, and
 * `endpointMessage` combines it with the cause into a more technical text. Other errors are
 * accepted too: they keep their own message, and a connection reset is retried.
 */
import { productName } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import { errorMessage, httpStatusMessage } from "../../shared/text/error-message.ts";
import { refusalReason } from "../../shared/text/refusal-reason.ts";

/**
 * A new kind needs a case in `detailMessage`, and isn't retried until `isRetryableStatus` names
 * it.
 */
type GatewayErrorDetail =
  | { kind: "not-authenticated" | "no-models" | "empty-stream" | "timeout" | "unreachable" }
  | { kind: "invalid-url"; url: string }
  /** The message is a sentence for the person, or "". */
  | { kind: "model-failure"; message: string }
  /** The message is what the gateway answered, as text, JSON or a web page. */
  | { kind: "http"; status: number; message: string };

/** A failed request to the gateway. Its message is for the person. */
export class GatewayError extends Error {
  override readonly name = "GatewayError";
  readonly detail: GatewayErrorDetail;

  constructor(detail: GatewayErrorDetail, cause?: unknown) {
    // The cause matters beyond debugging: for an "http" failure, `endpointMessage` takes its
    // presence to mean that an answer came but couldn't be used.
    super(detailMessage(detail), { cause });
    this.detail = detail;
  }

  /** Whether the same request may succeed a moment later. */
  get isRetryableStatus(): boolean {
    const { detail } = this;
    // A 400 would fail the same way again, while a 429 or 503 may pass. An unreadable answer with
    // status 200 also has this kind and isn't retried.
    if (detail.kind === "http") return detail.status === 429 || detail.status >= 500;
    return detail.kind === "unreachable" || detail.kind === "timeout";
  }
}

/**
 * The waits after the first and the second failure. The length of this list sets the number of
 * attempts: two waits, three attempts.
 */
const BACKOFF_MS = [500, 1500];
const JITTER_FRACTION = 0.3;

/** Tries up to three times. `canRetry` can prevent another try; the last error is thrown. */
export async function withRetry<Result>(
  operation: () => Promise<Result>,
  canRetry: () => boolean = () => true,
): Promise<Result> {
  // The loop needs no condition: each round returns, throws, or waits for the next.
  for (let attempt = 0; ; attempt++) {
    try {
      return await operation();
    } catch (error) {
      const base = BACKOFF_MS[attempt];
      // After the third failure `attempt` is 2, which has no entry, so that error is thrown.
      // `canRetry` is asked last and before the wait; what changes during the wait doesn't stop
      // the next attempt.
      if (base === undefined || !isRetryable(error) || !canRetry()) throw error;
      // Adds up to 30 percent: the first wait is 500 to 650 ms, the second 1500 to 1950 ms. So
      // clients that failed together don't all come back at the same moment.
      const wait = base * (1 + Math.random() * JITTER_FRACTION);
      await new Promise((done) => setTimeout(done, wait));
    }
  }
}

function isRetryable(error: unknown): boolean {
  // The detail alone decides here; a code in the error's cause isn't looked at.
  if (error instanceof GatewayError) return error.isRetryableStatus;
  // The connection broke while a stream was read.
  return (error as NodeJS.ErrnoException).code === "ECONNRESET";
}

/** The message for the person about a failure. */
export function friendlyMessage(error: unknown): string {
  // A thrown value that is no `Error`, or one with an empty message, gets the general text.
  return (error instanceof Error && error.message) || gatewayMessages.unknown();
}

/** A message with the technical reason, for a person who is checking an address and a credential. */
export function endpointMessage(error: unknown): string {
  if (!(error instanceof GatewayError)) return errorMessage(error);
  const { detail, cause } = error;
  // This comes before the cause is looked at, since a timeout from `connectionFailed` has one and
  // would otherwise be told as a failed connection.
  if (detail.kind === "timeout") {
    return t(
      "Tempo limite excedido ao contatar o endpoint. Verifique a URL base e a rede.",
      "Timed out while contacting the endpoint. Check the Base URL and your network.",
    );
  }
  // Without a cause there is no technical reason to add, so a 503 is told by its status and the
  // other kinds by their own message.
  if (cause === undefined) return detail.kind === "http" ? httpStatusMessage(detail.status) : error.message;
  const reason = errorMessage(cause);
  // An array where an object was expected gives “Invalid response from the endpoint: not an
  // object”. A broken connection, which is "unreachable", gets the second text.
  return detail.kind === "http"
    ? t(`Resposta inválida do endpoint: ${reason}`, `Invalid response from the endpoint: ${reason}`)
    : t(`Não foi possível conectar ao endpoint: ${reason}`, `Couldn't connect to the endpoint: ${reason}`);
}

function detailMessage(detail: GatewayErrorDetail): string {
  switch (detail.kind) {
    case "not-authenticated":
      return gatewayMessages.notAuthenticated();
    case "no-models":
      return gatewayMessages.noModels();
    case "invalid-url":
      return t(
        `A URL base “${detail.url}” não é válida. Corrija o endereço em Ajustes.`,
        `The Base URL “${detail.url}” isn't valid. Fix the address in Settings.`,
      );
    case "model-failure":
      return detail.message || gatewayMessages.modelFailed();
    case "empty-stream":
      return gatewayMessages.modelFailed();
    case "timeout":
      return gatewayMessages.timeout();
    case "unreachable":
      return gatewayMessages.unreachable();
    case "http":
      // What the gateway sent may be a whole JSON text or web page, so `refusalReason` handles it
      // before it can become part of a sentence.
      return statusMessage(detail.status, refusalReason(detail.message));
  }
}

/**
 * The message is used only for a status below 500 without a text of its own above: 429 with “slow
 * down” gives “Request failed (429): slow down”, while 404 and 502 ignore it.
 */
function statusMessage(status: number, message: string): string {
  if (status === 401 || status === 403) return gatewayMessages.unauthorized();
  if (status === 404) return gatewayMessages.notFound();
  if (status >= 500) {
    return t(
      `O gateway retornou um erro (${status}). Tente novamente em instantes.`,
      `The gateway returned an error (${status}). Try again in a moment.`,
    );
  }
  if (!message) return t(`Falha na requisição (${status}).`, `Request failed (${status}).`);
  return t(`Falha na requisição (${status}): ${message}`, `Request failed (${status}): ${message}`);
}

/**
 * These are functions so that `t` runs when a message is needed. Plain strings would be fixed when
 * the module loads, before `setLanguage` can be called. An error that exists already keeps its
 * wording.
 */
export const gatewayMessages = {
  notAuthenticated: () =>
    t(`Entre na sua conta pelo ${productName()}.`, `Sign in to your account through ${productName()}.`),
  noModels: () =>
    t(
      "O gateway não ofereceu nenhum modelo. Confira a URL base em Ajustes e atualize a lista.",
      "The gateway didn't provide any models. Check the Base URL in Settings and refresh the list.",
    ),
  unauthorized: () =>
    t(
      `Sua sessão não está autorizada. Entre na sua conta pelo ${productName()}.`,
      `Your session isn't authorized. Sign in to your account through ${productName()}.`,
    ),
  notFound: () =>
    t(
      "O gateway não foi encontrado (404). A URL base pode estar errada. Confira a URL base em Ajustes.",
      "The gateway wasn't found (404). The Base URL may be wrong. Check the Base URL in Settings.",
    ),
  timeout: () =>
    t(
      "O gateway demorou demais para responder. Confira a URL base em Ajustes e sua conexão, depois tente de novo.",
      "The gateway took too long to respond. Check the Base URL in Settings and your connection, then try again.",
    ),
  unreachable: () =>
    t(
      "Não foi possível conectar ao gateway. Confira a URL base em Ajustes e sua conexão.",
      "Couldn't connect to the gateway. Check the Base URL in Settings and your connection.",
    ),
  // Serves an empty stream as well as a model failure that came without a sentence of its own.
  modelFailed: () =>
    t(
      "O modelo não conseguiu gerar uma resposta. Tente de novo ou escolha outro modelo no topo da conversa.",
      "The model couldn't generate a response. Try again or choose another model at the top of the chat.",
    ),
  unknown: () =>
    t(
      "O gateway não informou o motivo da falha. Tente novamente em instantes.",
      "The gateway didn't provide a reason for the failure. Try again in a moment.",
    ),
  // `readRecord` puts this into an "http" detail, in the place where the gateway's own answer
  // would otherwise stand.
  invalidResponse: () =>
    t(
      "O gateway respondeu em um formato inesperado. Tente novamente em instantes.",
      "The gateway responded in an unexpected format. Try again in a moment.",
    ),
};
