/*
 * Measures what connectors cost the agent: one tool call against a bare HTTP request, and the
 * start of a child with eight connectors against one with only the slowest. Both figures work in a
 * temporary store from withFolder, save their servers there and then call startChild, which passes
 * through configuration, restriction and readiness. Servers must be saved before startChild, since
 * it collects them at that moment.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Connectors } from "../src/host/connectors/connectors.ts";
import { saveCustomMcpServer } from "../src/host/connectors/servers/server-registry.ts";
import type { ChildConnectors } from "../src/host/engine/state/child-registry.ts";
import { setHostEnvironment } from "../src/host/environment/environment.ts";
import { startConnectorServer } from "../stand-ins/connectors/connector-server.ts";
import { placeTaskProgram } from "../stand-ins/connectors/task-program.ts";
import { type Figure, medianTime } from "./figure.ts";

const ROUNDS = 31;
const CALLS = 50;
const STARTS = 7;
const SLOW_START_MS = 1000;

export const figures: Figure[] = [
  {
    // A tool call of the agent, credential and all, against the same call by a client that knows nothing else.
    name: "connectors.call",
    goal: "<=1.5",
    measure: () =>
      withFolder(async (folder) => {
        const server = await startConnectorServer();
        const headers = { "x-api-key": "practice" };
        saveCustomMcpServer("tasks", { type: "http", url: server.openUrl, headers }, folder);
        // Starting the child is left out of the time; only the calls on its open connectors count.
        const child = await startChild(folder);
        const { signal } = new AbortController();
        // One call is too short to time well, so a round makes 50 in a row, on both sides alike.
        const ours = await medianTime(ROUNDS, async () => {
          for (let call = 0; call < CALLS; call++)
            await child.connectors.execute("mcp__tasks_list", {}, signal);
        });
        // The server knows the tool as tasks_list, the child as mcp__tasks_list.
        const params = { name: "tasks_list", arguments: {} };
        const body = JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/call", params });
        const bare = await medianTime(ROUNDS, async () => {
          for (let call = 0; call < CALLS; call++) {
            // Reading the answer to its end makes this side parse the result too and frees the
            // connection for the next call.
            await (await fetch(server.openUrl, { method: "POST", headers, body })).json();
          }
        });
        child.end();
        server.close();
        return ours / bare;
      }),
  },
  {
    // Until a child has the tools of eight connectors, against the slowest of them alone.
    name: "connectors.start",
    goal: "<=1.3",
    measure: () =>
      withFolder(async (folder) => {
        const program = JSON.stringify(await placeTaskProgram(folder));
        const add = (name: string, waits: number) => {
          // The path was put through JSON.stringify, so it stands in the script as a quoted
          // literal, with backslashes escaped.
          const script = `setTimeout(() => require(${program}), ${waits})`;
          saveCustomMcpServer(
            name,
            { type: "stdio", command: process.execPath, args: ["-e", script] },
            folder,
          );
        };
        const start = async () => (await startChild(folder)).end();
        // Most of a real start is waiting too: for a network, or for a package.
        add("slow", SLOW_START_MS);
        // Taken while the slow server is the only one saved; the seven quick ones must come after
        // it.
        const one = await medianTime(STARTS, start);
        for (const letter of "abcdefg") add(`quick-${letter}`, 0);
        // Connecting in turn would show here: if the slow one alone takes 1200 ms and each quick
        // one 60 ms, the eight need 1620 ms, a ratio of 1.35 and over the goal.
        return (await medianTime(STARTS, start)) / one;
      }),
  },
];

async function withFolder(measure: (folder: string) => Promise<number>): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "connectors-bench-"));
  process.env.VORQ_STORE_ROOT = folder;
  setHostEnvironment({ mcpApps: true });
  try {
    return await measure(folder);
  } finally {
    delete process.env.VORQ_STORE_ROOT;
    rmSync(folder, { recursive: true });
  }
}

/** The connectors as a new child of the agent gets them. */
async function startChild(folder: string): Promise<{ connectors: ChildConnectors; end(): void }> {
  const all = new Connectors();
  const servers = all.spawn.managedMcpServers(folder);
  const proxyUrl = all.spawn.mcpProxyRequired(folder, servers) ? await all.spawn.ensureMcpProxy() : "";
  const options = { servers, env: {}, shieldedEnv: [], ...(proxyUrl && { proxyUrl }) };
  const file = join(folder, "child.json");
  // Has to be on disk before restrict is given its path. Each start writes the same file again.
  writeFileSync(file, all.spawn.renderChildMcpConfig(folder, options).json);
  const { signal } = new AbortController();
  const connectors = await all.restrict(file, undefined, folder, signal, { apps: true });
  await connectors.ready?.();
  // Checked once ready has settled, so that a child whose connectors failed ends the benchmark
  // rather than counting as a fast start.
  if (connectors.failure) throw new Error(connectors.failure);
  // The caller has to call this, also between timed starts, or the connectors of earlier children
  // would stay open beside the new ones.
  const end = () => {
    connectors.dispose();
    all.dispose();
  };
  return { connectors, end };
}
