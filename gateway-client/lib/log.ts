export interface DebugLogger {
  log(...lines: unknown[]): void;
}

const SECRET = /authorization|cookie|token|secret|password|(api|analytics)-?_?key/i;

/** Notes a request that is about to leave. Bodies are not written: they may hold keys. */
export function logRequest(logger: DebugLogger | undefined, request: Request): void {
  logger?.log(`> ${request.method} ${shownURL(request.url)}\n${shownHeaders(request.headers)}`);
}

/** Notes an answer, with the request that it belongs to. */
export function logResponse(logger: DebugLogger | undefined, response: Response, request: Request): void {
  logger?.log(
    `< ${response.status} to ${request.method} ${shownURL(request.url)}\n${shownHeaders(response.headers)}`,
  );
}

function shownHeaders(headers: Headers): string {
  return [...headers].map(([name, value]) => `  ${name}: ${SECRET.test(name) ? "***" : value}`).join("\n");
}

function shownURL(address: string): string {
  const url = new URL(address);
  for (const name of [...url.searchParams.keys()]) if (SECRET.test(name)) url.searchParams.set(name, "***");
  return url.href;
}
