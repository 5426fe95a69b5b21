import { askGateway } from "../../host/gateway/ask-gateway.ts";
import { credentialForSettings } from "../../host/gateway/credential.ts";
import { endpointForSettings } from "../../host/gateway/endpoint-rule.ts";
import type { GatewayCredential, GatewayEndpoint } from "../../host/gateway/gateway-endpoint.ts";
import { sessionOriginFor } from "../../host/gateway/url-safety.ts";
import { readBoundedText } from "../../host/http/bounded-text.ts";
import type { HttpAnswer } from "../../host/http/http-exchange.ts";
import { getDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { type JsonRecord, parseJson } from "../../shared/text/json-values.ts";
import { refusal, SandboxError } from "./sandbox-error.ts";

const REQUEST_TIMEOUT_MS = 15_000;
/** An answer can hold a whole conversation, with all that its tools have said. */
const MAX_ANSWER_BYTES = 33_554_432;

export interface SandboxRequest {
  method?: "GET" | "POST" | "PUT" | "DELETE";
  body?: JsonRecord;
  timeoutMs?: number;
}

/** Where the service is and what to present, as the settings are now; fails when one of them is missing. */
export function sandboxAccess(): GatewayEndpoint & { credential: GatewayCredential; base: string } {
  const settings = getDesktopSettings();
  const origin = sessionOriginFor(settings.baseUrl);
  if (!credentialForSettings(settings)) throw new SandboxError("no-credential");
  if (origin === null) throw new SandboxError("invalid-url");
  const { baseUrl, credential } = endpointForSettings(settings);
  // The session belongs to another server.
  if (!credential) throw new SandboxError("no-credential");
  return { baseUrl, credential, base: `${origin}/api/v1/sandbox` };
}

/** The path of a session, and of what lies below it. */
export const sessionPath = (sessionId: string, below = "") =>
  `/sessions/${encodeURIComponent(sessionId)}${below}`;

/** Asks for a path below the service's base; answers what it says as JSON, null when that is none. */
export async function askSandbox(path: string, request: SandboxRequest = {}): Promise<unknown> {
  const { method = "GET", body, timeoutMs = REQUEST_TIMEOUT_MS } = request;
  const answer = await openSandbox(path, {
    method,
    headers: {
      accept: "application/json",
      // A whole conversation may come over a slow line.
      "accept-encoding": "gzip",
      ...(body && { "content-type": "application/json" }),
    },
    ...(body && { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(timeoutMs),
  });
  return readJson(answer);
}

/** The answer as it comes, once it is a success. */
export async function openSandbox(
  path: string,
  request: Parameters<typeof askGateway>[2],
): Promise<HttpAnswer> {
  const access = sandboxAccess();
  // A 401 of this service says nothing about the account, so the credential stays.
  const answer = await askGateway(access, access.base + path, { ...request, sparesCredential: true }).catch(
    unreachable,
  );
  if (answer.status >= 200 && answer.status <= 299) return answer;
  throw refusal(answer.status, await readJson(answer));
}

async function readJson({ body }: HttpAnswer): Promise<unknown> {
  return parseJson(await readBoundedText(body, MAX_ANSWER_BYTES).catch(unreachable));
}

function unreachable(): never {
  throw new SandboxError("unreachable");
}

/** What a reader found in an answer; fails when it found nothing. */
export function readable<T>(value: T | null): T {
  if (value === null) throw new SandboxError("invalid-response");
  return value;
}
