import { readFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { ompMcpToolName } from "../../../shared/permissions/mcp-tool-names.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { AppSandbox } from "../apps/app-sandbox.ts";
import { ChildTools, type ConnectedServer, type IsOthers } from "./child-tools.ts";
import { INSTALL_MS, MAX_BYTES } from "./limits.ts";
import { ServerConnection } from "./server-connection.ts";
import { connect, expandEnvironment } from "./transport.ts";

const MAX_SERVERS = 64;
/** How long a turn waits for the connectors. Those that need longer join with the next turn. */
const PATIENCE_MS = 10_000;

interface RestrictionOptions {
  /** The tools that the child may use; without a list, all that models may see. */
  allowlist?: readonly string[] | undefined;
  /** The child's folder. */
  cwd: string;
  signal?: AbortSignal;
  /** Present where views of apps can be shown. */
  sandbox?: AppSandbox | undefined;
  isOthers?: IsOthers;
  patienceMs?: number;
  /** Servers that were not ready in time for a turn; the next child waits for them only briefly. */
  late?: Set<string>;
}

/**
 * Narrows the servers of a child's configuration to what the child may use. With an allowlist, every tool on it has
 * to be there. Without one, servers start when they are first needed; a server that fails only costs its own tools,
 * and is tried again with the next turn.
 */
export async function restrictMcpConfiguration(
  file: string,
  {
    allowlist,
    cwd,
    signal,
    sandbox,
    isOthers = () => false,
    patienceMs = PATIENCE_MS,
    late = new Set(),
  }: RestrictionOptions,
): Promise<ChildTools> {
  signal?.throwIfAborted();
  const allowed = allowlist && new Set(allowlist.filter((name) => name.startsWith("mcp__")));
  const tools = new ChildTools(allowed, allowed ? undefined : sandbox, isOthers);
  if (allowed?.size === 0) return tools;
  signal?.addEventListener("abort", () => tools.dispose(), { once: true });
  try {
    const entries = usableServers(await readConfiguration(file, signal), allowed);
    // A child with an allowlist does not start before all of its servers are there.
    const installMs = allowed ? 0 : INSTALL_MS;
    const start = ([name, entry]: Entry) => open(tools, name, entry, cwd, installMs);
    if (allowed) {
      const servers = entries.map((entry) => start(entry).catch((error) => fail(entry[0], error)));
      for (const server of await Promise.all(servers)) tools.admit(server);
      tools.ensureComplete();
    } else {
      const starting = new Set<string>();
      tools.startWith(() => {
        const missing = entries.filter(([name]) => !starting.has(name) && !tools.has(name));
        return admitAsTheyCome(tools, missing, start, { starting, late, patienceMs });
      });
    }
    signal?.throwIfAborted();
    return tools;
  } catch (error) {
    tools.dispose();
    throw signal?.aborted ? new Error("MCP initialization was cancelled") : error;
  }
}

async function readConfiguration(file: string, signal: AbortSignal | undefined): Promise<JsonRecord> {
  const text = await readFile(file, { encoding: "utf8", ...(signal && { signal }) });
  if (Buffer.byteLength(text) > MAX_BYTES) throw new Error("MCP configuration exceeds the size limit");
  const configuration = asRecord(expandEnvironment(JSON.parse(text)));
  if (!configuration) throw new Error("Invalid MCP configuration");
  return configuration;
}

type Entry = readonly [name: string, entry: JsonRecord];

/** The servers that are on and have tools that the child may use. */
function usableServers(configuration: JsonRecord, allowed: ReadonlySet<string> | undefined): Entry[] {
  const { mcpServers, disabledServers, enabledServers } = configuration;
  const servers = mcpServers === undefined && !allowed ? {} : asRecord(mcpServers);
  if (!servers) throw new Error("Configured MCP tools are unavailable");
  const lists = (list: unknown, name: string) => asArray(list)?.includes(name) ?? false;
  const usable = Object.entries(servers).flatMap(([name, value]) => {
    const prefix = ompMcpToolName(name, "tool").slice(0, -"tool".length);
    if (allowed && ![...allowed].some((tool) => tool.startsWith(prefix))) return [];
    const entry = asRecord(value);
    if (!entry) throw new Error(`Invalid MCP server configuration: ${name}`);
    const isOff = lists(disabledServers, name) || (entry.enabled === false && !lists(enabledServers, name));
    return isOff ? [] : [[name, entry] as const];
  });
  if (usable.length > MAX_SERVERS) throw new Error("MCP configuration exceeds the server limit");
  return usable;
}

/** Names the connector, since the person reads this as the reason why a subagent did not start. */
function fail(name: string, error: unknown): never {
  throw new Error(`${name}: ${errorMessage(error)}`, { cause: error });
}

async function open(
  tools: ChildTools,
  name: string,
  entry: JsonRecord,
  cwd: string,
  installMs: number,
): Promise<ConnectedServer> {
  // Once it has told its tools, it is installed: the agent waits for it when it has to start again.
  let isInstalled = false;
  const connection = new ServerConnection(
    (closing) => connect(entry, cwd, closing, isInstalled ? 0 : installMs),
    tools.apps !== undefined,
  );
  tools.keep(connection);
  const listed = await connection.listTools();
  isInstalled = true;
  return { name, connection, listed };
}

/** Adds the servers in their order as far as they are ready in time, and the others when they come. */
async function admitAsTheyCome(
  tools: ChildTools,
  entries: readonly Entry[],
  start: (entry: Entry) => Promise<ConnectedServer>,
  { starting, late, patienceMs }: { starting: Set<string>; late: Set<string>; patienceMs: number },
): Promise<void> {
  const arrived = new Map<string, () => void>();
  let waiting = true;
  const arrivals = entries.map(async (entry) => {
    const [name] = entry;
    const begun = performance.now();
    starting.add(name);
    tools.expect(name);
    const take = await start(entry).then(
      (server) => () => tools.admit(server),
      (error) => () => tools.fail(name, errorMessage(error)),
    );
    // It may have come too late for this turn only because it was hardly waited for.
    if (performance.now() - begun < patienceMs) late.delete(name);
    // Counts as starting until it is admitted, so that the next turn does not start it a second time.
    const admit = () => {
      starting.delete(name);
      take();
    };
    if (waiting) arrived.set(name, admit);
    else admit();
  });
  const punctual = arrivals.filter((_, index) => !late.has(entries[index]?.[0] ?? ""));
  if (await isDoneWithin(patienceMs, punctual)) await isDoneWithin(patienceMs / 10, arrivals);
  for (const [name] of entries) if (!arrived.has(name)) late.add(name);
  waiting = false;
  for (const [name] of entries) arrived.get(name)?.();
}

async function isDoneWithin(ms: number, work: readonly Promise<void>[]): Promise<boolean> {
  const patience = new AbortController();
  const isDone = await Promise.race([
    Promise.all(work).then(() => true),
    sleep(ms, false, { signal: patience.signal, ref: false }).catch(() => false),
  ]);
  patience.abort();
  return isDone;
}
