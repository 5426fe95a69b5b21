import { connect } from "node:net";
import { setTimeout as pause } from "node:timers/promises";

const READY_LIMIT_MS = 9000;
const PROBE_MS = 150;

/**
 * Waits until a server on this machine accepts connections, since its address is often printed before. Undefined when
 * `isWanted` becomes false.
 */
export async function waitForLocalServer(
  url: URL,
  isWanted: () => boolean,
): Promise<"ready" | "timeout" | undefined> {
  const end = Date.now() + READY_LIMIT_MS;
  while (isWanted()) {
    const start = Date.now();
    if (start >= end) return "timeout";
    const isReached = await acceptsConnections(url, Math.min(PROBE_MS, end - start));
    if (!isWanted()) return undefined;
    if (isReached) return "ready";
    await pause(Math.max(0, Math.min(start + PROBE_MS, end) - Date.now()), undefined, { ref: false });
  }
  return undefined;
}

async function acceptsConnections({ hostname, port, protocol }: URL, limit: number): Promise<boolean> {
  const name = hostname.replace(/\.$/, "");
  // "localhost" may mean either address.
  const hosts = name === "localhost" ? ["127.0.0.1", "::1"] : [name.replace(/^\[|\]$/g, "")];
  const number = Number(port) || (protocol === "https:" ? 443 : 80);
  return Promise.any(hosts.map((host) => reach(host, number, limit))).then(
    () => true,
    () => false,
  );
}

function reach(host: string, port: number, limit: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const socket = connect({ host, port });
    socket.unref();
    socket.setTimeout(limit);
    socket.on("connect", resolve).on("timeout", reject).on("error", reject);
    for (const end of ["connect", "timeout"]) socket.on(end, () => socket.destroy());
  });
}
