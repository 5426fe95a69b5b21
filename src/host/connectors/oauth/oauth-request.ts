import { t } from "../../../shared/language/ui-language.ts";
import { asRecord, type JsonRecord, parseJson } from "../../../shared/text/json-values.ts";
import { readBoundedText } from "../../http/bounded-text.ts";
import { exchange, type HttpRequest } from "../../http/http-exchange.ts";
import { timeLimit } from "../../waiting/time-limit.ts";
import { answerTooLarge } from "../probe/probe-failure.ts";

const REQUEST_TIMEOUT_MS = 20_000;
const MAX_METADATA_BYTES = 262_144;

export class OauthError extends Error {
  override name = "OauthError";
  /** True when the grant is of no more use and the person has to sign in again. */
  readonly definitive: boolean;

  constructor(message: string, definitive = false) {
    super(message);
    this.definitive = definitive;
  }
}

/**
 * The answer with its JSON record, if it has one. A redirect is an answer like any other. A page isn't the service's own
 * answer: a company's network, for instance, refuses with one whoever has left it.
 */
export async function fetchJson(
  url: string,
  request: HttpRequest,
  signal?: AbortSignal,
): Promise<{ status: number; body: JsonRecord | null; isPage: boolean }> {
  const { status, body } = await exchange(url, {
    ...request,
    headers: { accept: "application/json", ...request.headers },
    signal: timeLimit(REQUEST_TIMEOUT_MS, signal),
  });
  const text = await readBoundedText(body, MAX_METADATA_BYTES, answerTooLarge);
  return { status, body: asRecord(parseJson(text)), isPage: text.trimStart().startsWith("<") };
}

/**
 * Checks an address that a sign-in is to use. A server on this machine may name its own host over plain HTTP; every
 * other address has to be public and encrypted, or a server could make us send requests to machines on the local
 * network.
 */
export function assertOauthUrl(address: string, serverUrl: string, what: string): void {
  if (!URL.canParse(address) || !URL.canParse(serverUrl)) {
    throw new OauthError(t(`URL inválida em ${what}.`, `Invalid URL in ${what}.`));
  }
  const url = new URL(address);
  const { hostname: serverHost } = new URL(serverUrl);
  if (url.username !== "" || url.password !== "") {
    throw new OauthError(t(`${what} não pode conter credenciais.`, `${what} cannot carry credentials.`));
  }
  if (isLoopbackHost(serverHost) && url.hostname === serverHost) {
    if (url.protocol === "https:" || url.protocol === "http:") return;
    throw new OauthError(t(`${what} precisa usar HTTP(S).`, `${what} must use HTTP(S).`));
  }
  if (url.protocol !== "https:") {
    throw new OauthError(t(`${what} precisa usar HTTPS.`, `${what} must use HTTPS.`));
  }
  if (isPrivateHost(url.hostname)) {
    throw new OauthError(
      t(`${what} aponta para um endereço local ou privado.`, `${what} points at a local or private address.`),
    );
  }
}

const LOOPBACK_HOSTS = ["localhost", "::1", "[::1]"];

function isLoopbackHost(host: string): boolean {
  const name = host.toLowerCase();
  return LOOPBACK_HOSTS.includes(name) || name.startsWith("127.");
}

const PRIVATE_ADDRESS =
  /^(?:0\.|10\.|192\.168\.|169\.254\.|172\.(?:1[6-9]|2\d|3[01])\.|f[cd][0-9a-f]{2}:|fe[89ab][0-9a-f]:|::$)/;

function isPrivateHost(host: string): boolean {
  const name = host.toLowerCase().replace(/^\[|\]$/g, "");
  const isLocalName = /\.(?:local|internal)$/.test(name) || !/[.:]/.test(name);
  return isLoopbackHost(name) || PRIVATE_ADDRESS.test(name) || isLocalName;
}
