import { chmodSync, rmSync } from "node:fs";
import { createServer, type Server, type Socket } from "node:net";
import { join } from "node:path";
import { STILL_WORKING } from "../../host/remote/protocol/frames.ts";
import { asRecord } from "../../shared/text/json-values.ts";
import type { RemoteRuntime } from "../runtime.ts";
import { startRemoteRuntime } from "../start-runtime.ts";
import { claimDaemon } from "./daemon-lock.ts";
import { readServerIdentity } from "./server-identity.ts";
import { serveRemoteSocket } from "./socket-server.ts";

export interface DaemonPlace {
  root: string;
  store: string;
  workspaceId: string;
  ompPath: string;
  /** Identifies the folder's state. */
  workspaceKey: string;
  /** The SHA-256 of the program. */
  build: string;
  endpoint: string;
}

const LOOK_EVERY_MS = 30_000;
const IDLE_FOR_MS = 15 * 60_000;
/** How long to wait for a connection to take its last answer, since a sleeping desktop takes none. */
const LAST_WORDS_MS = 1000;

/** Serves one folder to any number of desktops, until it has not been used for a while. */
export async function runDaemon(place: DaemonPlace): Promise<void> {
  const release = claimDaemon(`${place.endpoint}.lock`, place.workspaceId);
  // Another daemon serves this folder.
  if (!release) return;
  // A rejected promise without a handler must not end the turns of all sessions here.
  process.on("unhandledRejection", () => {});
  let runtime: RemoteRuntime | undefined;
  try {
    const serverId = readServerIdentity(join(place.store, "remote"));
    process.env.VORQ_STORE_ROOT = join(place.store, "remote", "workspaces", place.workspaceKey);
    const { root, workspaceId, ompPath, build } = place;
    runtime = await startRemoteRuntime({ root, workspaceId, serverId, ompPath, runtimeBuild: build });
    await serve(runtime, place.endpoint);
  } finally {
    await runtime?.dispose();
    rmSync(place.endpoint, { force: true });
    release();
  }
}

/** Settles when the daemon has stopped listening. */
async function serve(runtime: RemoteRuntime, endpoint: string): Promise<void> {
  const connections = new Set<Socket>();
  let usedAt = Date.now();
  let isStopping = false;
  const server = createServer((socket) => {
    if (isStopping) {
      socket.destroy();
      return;
    }
    connections.add(socket);
    socket.once("close", () => {
      connections.delete(socket);
      usedAt = Date.now();
    });
    serveRemoteSocket(socket, {
      subscribe: (listener) => runtime.subscribe(listener),
      request: async (method, params, signal) => {
        if (isStopping) throw new Error("The remote runtime is retiring for an update.");
        if (method !== "remote/retire") return runtime.request(method, params, signal);
        // When the folder is given up, its work is stopped before the answer.
        if (asRecord(params)?.endsWork === true) await runtime.endWork();
        else if (runtime.busy) throw new Error(STILL_WORKING);
        isStopping = true;
        // Later, so that the answer is sent first.
        setImmediate(stop);
        return {};
      },
    });
  });
  const closed = new Promise<void>((settle) => server.once("close", settle));
  const watch = setInterval(() => {
    if (connections.size > 0 || runtime.busy) usedAt = Date.now();
    else if (Date.now() - usedAt >= IDLE_FOR_MS) stop();
  }, LOOK_EVERY_MS);
  const stop = () => {
    isStopping = true;
    clearInterval(watch);
    for (const socket of connections) socket.end();
    setTimeout(() => {
      for (const socket of connections) socket.destroy();
    }, LAST_WORDS_MS);
    server.close();
  };
  rmSync(endpoint, { force: true });
  await listen(server, endpoint);
  chmodSync(endpoint, 0o600);
  for (const signal of ["SIGTERM", "SIGINT"] as const) process.once(signal, stop);
  await closed;
}

function listen(server: Server, endpoint: string): Promise<void> {
  return new Promise((settle, fail) => {
    server.once("error", fail);
    server.listen(endpoint, settle);
  });
}
