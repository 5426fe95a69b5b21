import type { IncomingMessage, ServerResponse } from "node:http";
import { t } from "../../../shared/language/ui-language.ts";
import { startLocalServer } from "../protocol/local-server.ts";
import { sendPage } from "./callback-page.ts";

export const CALLBACK_PATH = "/callback";
const SETTINGS = { headersTimeout: 10_000, requestTimeout: 10_000, keepAliveTimeout: 1_000 };

/** The answer with which the browser came back. */
export type Callback = { code: string; issuer?: string } | { error: string };

export interface CallbackListener {
  port: number;
  close(): void;
}

/**
 * Waits on this machine for the browser to come back with this state, which happens once. Fails when the wanted port is
 * taken.
 */
export async function listenCallback(
  state: string,
  returned: (callback: Callback) => void,
  wantedPort?: number,
): Promise<CallbackListener> {
  let accepted = false;
  const answer = (request: IncomingMessage, response: ServerResponse) => {
    const [path, ...query] = (request.url ?? "").split("?");
    // The query is split at each "?", since a parameter may contain one.
    const searchParams = new URLSearchParams(query.join("?"));
    const isOurs = path === CALLBACK_PATH && searchParams.get("state") === state;
    if (request.method !== "GET" || !isOurs || accepted) return sendPage(response, "unknown");
    accepted = true;
    const code = searchParams.get("code");
    const error = searchParams.get("error");
    const issuer = searchParams.get("iss");
    const callback =
      code && !error ? { code, ...(issuer && { issuer }) } : { error: error || "missing_code" };
    // The listener may close this server, and the browser has to get its page first.
    response.once("close", () => returned(callback));
    sendPage(response, "code" in callback ? "success" : "failure");
  };
  const server = startLocalServer(answer, { ...SETTINGS, wantedPort });
  const port = await server.port;
  if (port !== undefined) return { port, close: server.close };
  throw new Error(t("Não foi possível abrir a porta local.", "Couldn't open a local port."));
}
