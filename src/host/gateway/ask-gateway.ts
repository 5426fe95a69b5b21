import { t } from "../../shared/language/ui-language.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { readBoundedText } from "../http/bounded-text.ts";
import { exchange, type HttpAnswer, type HttpRequest } from "../http/http-exchange.ts";
import { noteUnauthorized } from "../settings/credential-provider.ts";
import { authHeaders } from "./credential.ts";
import { expectationOf } from "./endpoint-rule.ts";
import type { GatewayEndpoint } from "./gateway-endpoint.ts";
import { GatewayError, gatewayMessages } from "./gateway-error.ts";

/** Unpacked. The host would do nothing else while it reads more, and each start asks again. */
export const MAX_RECORD_BYTES = 4_194_304;

interface GatewayRequest extends HttpRequest {
  /** A 401 says nothing about the credential in force. */
  sparesCredential?: boolean;
}

/**
 * One request with the endpoint's credential, answered with whatever status there is. It may take for ever, as a
 * stream does: `AbortSignal.timeout` as its signal bounds all of it, the reading of the answer included. Fails with a
 * `GatewayError`, or with the caller's own abort.
 */
export async function askGateway(
  endpoint: GatewayEndpoint,
  url: string,
  { sparesCredential = false, ...request }: GatewayRequest = {},
): Promise<HttpAnswer> {
  if (!endpoint.credential) throw new GatewayError({ kind: "not-authenticated" });
  const headers = authHeaders(endpoint.credential, request.headers);
  const answer = await exchange(url, { ...request, headers }).catch(failed);
  if (answer.status === 401 && !sparesCredential) noteUnauthorized(expectationOf(endpoint));
  return answer;
}

/** Asks for a JSON record; whatever else the gateway answers is a `GatewayError`. */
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
  const content = await readBoundedText(body, MAX_RECORD_BYTES, tooLarge).catch(failed);
  try {
    const record = asRecord(JSON.parse(content));
    if (record) return record;
    throw new Error(t("não é um objeto", "not an object"));
  } catch (error) {
    throw invalid(error);
  }
}

function failed(error: unknown): never {
  const { name } = error as Error;
  if (name === "AbortError" || error instanceof GatewayError) throw error;
  throw new GatewayError({ kind: name === "TimeoutError" ? "timeout" : "unreachable" }, error);
}
