// A program for the figures of remote hosts: a daemon whose agent only talks, or the same lines in a bare pipe.
import { createServer } from "node:net";
import type { RemoteRuntimeEvent } from "../../src/host/remote/protocol/frames.ts";
import { serveRemoteSocket } from "../../src/remote-runtime/daemon/socket-server.ts";

/**
 * The caller passes the socket path, the build to report and the number of events. For the pipe,
 * "--pipe" and an empty build keep the number in third place.
 */
const [, , endpoint = "", runtimeBuild = "", count = ""] = process.argv;
const event = (index: number): RemoteRuntimeEvent => ({
  type: "agent",
  key: "0190-session",
  turnId: "0190-turn",
  event: { type: "assistant-delta", partId: "part", text: `word ${index} ` },
});

if (endpoint === "--pipe") {
  process.stdin.on("data", () => {
    for (let index = 0; index < Number(count); index++) {
      process.stdout.write(`${JSON.stringify({ event: event(index) })}\n`);
    }
  });
} else {
  const listeners = new Set<(event: RemoteRuntimeEvent) => void>();
  createServer((socket) =>
    serveRemoteSocket(socket, {
      subscribe(listener) {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
      // Every method but the greeting sends the whole set, and its answer resolves only after the
      // listeners have been given all events.
      async request(method) {
        if (method === "remote/hello") return { runtimeBuild };
        for (let index = 0; index < Number(count); index++) {
          for (const listener of listeners) listener(event(index));
        }
        return {};
      },
    }),
  ).listen(endpoint);
}
// The caller waits for this line before it asks for events.
process.stdout.write("ready\n");
