import { randomInt } from "node:crypto";
import { once } from "node:events";
import type { Server } from "node:net";

/** Ports from here on serve as file locks: a server on one would look like a lock that is never released. */
const FIRST_LOCK_PORT = 49_152;
const FIRST_OWN_PORT = 20_000;
const ATTEMPTS = 32;

/** Listens on a free port of this machine only; answers its number, or null when none is free. */
export async function listenOnLoopback(server: Server): Promise<number | null> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    // Some systems only choose ports in the range of the locks, so after the first attempt the port is chosen here.
    const wanted = attempt === 0 ? 0 : randomInt(FIRST_OWN_PORT, FIRST_LOCK_PORT);
    try {
      server.listen(wanted, "127.0.0.1");
      await once(server, "listening");
    } catch (error) {
      if (wanted === 0) throw error;
      continue;
    }
    const address = server.address();
    if (typeof address === "object" && address && address.port < FIRST_LOCK_PORT) return address.port;
    server.close();
    await once(server, "close");
  }
  return null;
}
