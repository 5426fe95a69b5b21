import { once } from "node:events";
import { createServer, type RequestListener, type ServerOptions } from "node:http";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { listenOnLoopback } from "../../harness/gateway-shim/loopback-port.ts";

export interface LocalServer {
  /** Undefined when no port is free, or when the server was closed before it listened. Never fails. */
  port: Promise<number | undefined>;
  /** Also breaks off requests that are being answered. */
  close(): void;
}

interface LocalServerOptions extends ServerOptions {
  /** Use this port or fail. */
  wantedPort?: number | undefined;
}

/** Listens on this machine alone, and does not keep the program running. */
export function startLocalServer(listener: RequestListener, options: LocalServerOptions = {}): LocalServer {
  const { wantedPort, ...settings } = options;
  const server = createServer(settings, listener);
  let closed = false;
  const close = () => {
    closed = true;
    server.closeAllConnections();
    server.close();
  };
  const open = async () => {
    const port = wantedPort ?? (await listenOnLoopback(server));
    if (wantedPort !== undefined) await once(server.listen(wantedPort, "127.0.0.1"), "listening");
    if (closed) close();
    server.unref();
    server.on("error", (error) => log("mcp", "local server failed:", errorMessage(error)));
    return closed || port === null ? undefined : port;
  };
  const port = open().catch((error) => {
    log("mcp", "no local server:", errorMessage(error));
    return undefined;
  });
  return { port, close };
}
