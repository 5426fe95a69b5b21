import { once } from "node:events";
import type { Server } from "node:net";

/** Listens on a free port of this machine only; answers its number. */
export async function listenOnLoopback(server: Server): Promise<number | null> {
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = server.address();
  return typeof address === "object" && address ? address.port : null;
}
