import { randomInt } from "node:crypto";
import { once } from "node:events";
import type { Server } from "node:net";

/** Ports from here on stand for file locks: a server on one of them would look like a lock that never ends. */
const FIRST_LOCK_PORT = 49_152;
const FIRST_OWN_PORT = 20_000;
const ATTEMPTS = 32;

/** Listens on a free port of this machine alone and answers its number, or null when there is none. */
export async function listenOnLoopback(server: Server): Promise<number | null> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    // Some systems give away no port below the locks by themselves, so only the first choice is theirs.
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
