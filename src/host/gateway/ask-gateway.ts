import { t } from "../../shared/language/ui-language.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { MAX_RECORD_BYTES, readBoundedText } from "../http/bounded-text.ts";
import { exchange, type HttpAnswer, type HttpRequest } from "../http/http-exchange.ts";
import { noteUnauthorized } from "../settings/credential-provider.ts";
import { authHeaders } from "./credential.ts";
import { expectationOf } from "./endpoint-rule.ts";
import type { GatewayEndpoint } from "./gateway-endpoint.ts";
import { GatewayError, gatewayMessages } from "./gateway-error.ts";

interface GatewayRequest extends HttpRequest {
  /** A 401 for this request says nothing about the credential, so that stays valid. */
  sparesCredential?: boolean;
}

/**
 * Sends a request with the endpoint's credential and answers with any status. It has no time limit, since it may be a
 * stream: an `AbortSignal.timeout` as its signal limits everything, including reading the answer. Fails with a
 * `GatewayError`, or with the caller's abort.
 */
export async function askGateway(
  endpoint: GatewayEndpoint,
  url: string,
  { sparesCredential = false, ...request }: GatewayRequest = {},
): Promise<HttpAnswer> {
  if (!endpoint.credential) throw new GatewayError({ kind: "not-authenticated" });
  const headers = authHeaders(endpoint.credential, request.headers);
  const answer = await exchange(url, { ...request, headers }).catch(connectionFailed);
  if (answer.status === 401 && !sparesCredential) noteUnauthorized(expectationOf(endpoint));
  return answer;
}

/** Requests a JSON record; any other answer fails with a `GatewayError`. */
export async function readGateway(
  endpoint: GatewayEndpoint,
  url: string,
  request: GatewayRequest = {},
): Promise<JsonRecord> {
  const headers = { accept: "application/json", ...request.headers };
  const answer = await askGateway(endpoint, url, { ...request, headers });
  if (answer.status >= 200 && answer.status <= 299) return readRecord(answer);
  answer.body.destroy();
  throw new GatewayError({ kind: "http", status: answer.status, message: "" });
}

/** The JSON record in an answer. */
export async function readRecord({ status, body }: HttpAnswer): Promise<JsonRecord> {
  const invalid = (error: unknown) =>
    new GatewayError({ kind: "http", status, message: gatewayMessages.invalidResponse() }, error);
  const tooLarge = () => invalid(new Error(t("grande demais", "too large")));
  const content = await readBoundedText(body, MAX_RECORD_BYTES, tooLarge).catch(connectionFailed);
  if (content.trimStart().startsWith("<")) throw invalid(new Error(pageInstead()));
  try {
    const record = asRecord(JSON.parse(content));
    if (record) return record;
    throw new Error(t("não é um objeto", "not an object"));
  } catch (error) {
    throw invalid(error);
  }
}

/** So networks of hotels and companies answer until one has signed in there. */
const pageInstead = () =>
  t(
    "chegou uma página da web. Se a rede pede um login, entre pelo navegador.",
    "a web page came instead. If the network wants you to sign in, do so in the browser.",
  );

/** Tells a connection that failed, or took too long, as a `GatewayError`. */
export function connectionFailed(error: unknown): never {
  const { name } = error as Error;
  if (name === "AbortError" || error instanceof GatewayError) throw error;
  throw new GatewayError({ kind: name === "TimeoutError" ? "timeout" : "unreachable" }, error);
}
