import { once } from "node:events";
import { createServer, type ListenOptions, type Server } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { lockPlaces } from "./file-lock.ts";

const LOOK_MS = 50;

/**
 * Claims a file for this process until the answered function is called. Undefined while another process has it, which
 * ends with that process: its id tells nothing, since the system soon gives it to another program. The file need not
 * exist.
 */
export async function claim(file: string): Promise<(() => void) | undefined> {
  const [place = ""] = lockPlaces(file);
  try {
    const server = await listenAt(
      typeof place === "string" ? { path: place } : { host: "127.0.0.1", port: place, exclusive: true },
    );
    return () => void server.close();
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EADDRINUSE" ? undefined : () => {};
  }
}

/** The same, but waits for its turn. After the given time it goes on without, since any program may have the place. */
export async function claimInTurn(file: string, patienceMs: number): Promise<() => void> {
  const giveUpAt = performance.now() + patienceMs;
  for (;;) {
    const letGo = await claim(file);
    if (letGo) return letGo;
    if (performance.now() > giveUpAt) return () => {};
    await pause(LOOK_MS);
  }
}

/** Holds a place until the server is closed or the process ends; fails while another process holds it. */
export async function listenAt(place: ListenOptions): Promise<Server> {
  const server = createServer((connection) => connection.destroy());
  server.unref();
  server.listen(place);
  await once(server, "listening");
  return server;
}
