import { setTimeout as pause } from "node:timers/promises";
import { t } from "../../../shared/language/ui-language.ts";
import { ompMcpToolName } from "../../../shared/permissions/mcp-tool-names.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import type { ChildConnectors } from "../../engine/state/child-registry.ts";
import type { HostToolDefinition } from "../../tools/host-tool-definition.ts";
import { McpApps } from "../apps/app-registry.ts";
import type { AppSandbox } from "../apps/app-sandbox.ts";
import { isVisibleTo, mcpToolUiMetadata } from "../apps/tool-metadata.ts";
import { agentMcpToolResult } from "./agent-result.ts";
import { MAX_BYTES } from "./limits.ts";
import { PolicyEndpoint } from "./policy-endpoint.ts";
import type { ListedTool, ServerConnection } from "./server-connection.ts";

/** How long a later turn waits for servers that it tries again: one that is well again answers at once. */
const AGAIN_MS = 500;
/** For all definitions together, as the child gets them. */
const MAX_SCHEMA_BYTES = 524_288;

export interface ConnectedServer {
  name: string;
  connection: ServerConnection;
  listed: readonly ListedTool[];
}

interface ToolRoute {
  server: string;
  connection: ServerConnection;
  toolName: string;
}

/** Whether a server's tool would take a name that belongs to another server, which may be away. */
export type IsOthers = (server: string, modelToolName: string) => boolean;

/** The connector tools of one child, and its connections, which end with it. */
export class ChildTools implements ChildConnectors {
  readonly apps: McpApps | undefined;
  readonly forModel = agentMcpToolResult;
  readonly #allowed: ReadonlySet<string> | undefined;
  readonly #isOthers: IsOthers;
  readonly #tools: HostToolDefinition[] = [];
  readonly #routes = new Map<string, ToolRoute>();
  readonly #servers = new Set<string>();
  readonly #connections = new Set<ServerConnection>();
  readonly #endpoint = new PolicyEndpoint();
  readonly #failures = new Map<string, string>();
  #start: () => Promise<void> = async () => {};
  #ready: Promise<void> | undefined;
  #catalogueBytes = 0;
  #schemaBytes = 0;
  #disposed = false;

  constructor(allowed: ReadonlySet<string> | undefined, sandbox: AppSandbox | undefined, isOthers: IsOthers) {
    this.#allowed = allowed;
    this.#isOthers = isOthers;
    this.apps = sandbox && new McpApps(sandbox);
  }

  get tools(): readonly HostToolDefinition[] {
    return this.#tools;
  }

  /** The servers that are missing, each with its reason. */
  get failure(): string | undefined {
    const failures = [...this.#failures].map(([name, reason]) => `${name}: ${reason}`);
    return failures.length > 0 ? failures.join("; ") : undefined;
  }

  /** The same tools as a configuration, for a program that connects to servers itself. */
  configuration(): Promise<string> {
    return this.#endpoint.configuration();
  }

  startWith(start: () => Promise<void>): void {
    this.#start = start;
  }

  /** The first turn waits for its servers. Servers that were not ready in time get until the next turn. */
  async ready(): Promise<void> {
    const started = this.#start();
    this.#ready ??= started;
    await this.#ready;
    await Promise.race([started, pause(AGAIN_MS, undefined, { ref: false })]);
  }

  /** Ties a connection to the child, and closes it when the child has ended already. */
  keep(connection: ServerConnection): void {
    this.#connections.add(connection);
    if (this.#disposed) connection.dispose();
  }

  serverOf(toolName: string): string | undefined {
    return this.#routes.get(toolName)?.server;
  }

  has(name: string): boolean {
    return this.#servers.has(name);
  }

  /** Counts the server as missing until it is there. The reason of an earlier failure says more, so it stays. */
  expect(name: string): void {
    if (!this.#failures.has(name)) this.fail(name, t("ainda está iniciando", "MCP server is still starting"));
  }

  fail(name: string, reason: string): void {
    this.#failures.set(name, reason);
  }

  /** Adds a server's tools as far as the child may use them. With an allowlist it throws when one can't be added. */
  admit(server: ConnectedServer): void {
    const { name, connection } = server;
    try {
      this.#add(server);
      this.#servers.add(name);
      this.#failures.delete(name);
    } catch (error) {
      connection.dispose();
      if (this.#allowed) throw error;
      this.fail(name, errorMessage(error));
    }
  }

  ensureComplete(): void {
    const missing = [...(this.#allowed ?? [])].filter((name) => !this.#routes.has(name));
    if (missing.length > 0) throw new Error(`Configured MCP tools are unavailable: ${missing.join(", ")}`);
  }

  async execute(toolName: string, args: JsonRecord, signal: AbortSignal): Promise<JsonRecord> {
    const route = this.#routes.get(toolName);
    if (!route) throw new Error("Tool is outside the child allowlist");
    const ensureWanted = () => {
      if (this.#disposed || signal.aborted) throw new Error("MCP tool was cancelled");
    };
    ensureWanted();
    // A server can't be told to stop a call, but closing its connection ends the call.
    const interrupt = () => route.connection.interrupt();
    signal.addEventListener("abort", interrupt, { once: true });
    try {
      return await callTool(route.connection, { name: route.toolName, arguments: args });
    } finally {
      signal.removeEventListener("abort", interrupt);
      ensureWanted();
    }
  }

  releaseApps(sessionId: string): void {
    this.apps?.disposeSession(sessionId);
  }

  dispose(): void {
    this.#disposed = true;
    this.apps?.dispose();
    this.#endpoint.dispose();
    for (const connection of this.#connections) connection.dispose();
  }

  #add({ name, connection, listed }: ConnectedServer): void {
    const usable = listed.map((tool) => ({
      tool,
      modelToolName: ompMcpToolName(name, tool.name),
      ui: mcpToolUiMetadata(tool._meta),
    }));
    const isOffered = ({ ui }: (typeof usable)[number]) => isVisibleTo(ui, "model");
    const wanted = usable.filter(({ modelToolName }) => this.#allowed?.has(modelToolName) ?? true);
    // Model tool names lose their digits, so "sha1" and "sha256" become one: the second tool is left out, also when
    // the first is another server's.
    const allowed = wanted.filter((tool, index) => {
      if (this.#isOthers(name, tool.modelToolName)) return false;
      const first = wanted.findIndex((one) => isOffered(one) && one.modelToolName === tool.modelToolName);
      return !isOffered(tool) || (first === index && !this.#routes.has(tool.modelToolName));
    });
    const offered = allowed.filter(isOffered);
    // With an allowlist, `ensureComplete` tells whether a tool is missing.
    const lost = offered.length === 0 && !this.#allowed ? wanted.find(isOffered) : undefined;
    if (lost) {
      const reason = "another connector has it, and digits don't count";
      throw new Error(`Ambiguous MCP tool name: ${lost.modelToolName} (${reason})`);
    }
    const definitions = offered.map(({ tool, modelToolName }) => definitionOf(name, tool, modelToolName));
    const catalogueBytes = this.#catalogueBytes + sizeOf(offered.map(({ tool }) => tool));
    if (catalogueBytes > MAX_BYTES) throw new Error("MCP tool catalog exceeds the size limit");
    const schemaBytes = definitions.reduce((sum, definition) => sum + sizeOf(definition), this.#schemaBytes);
    if (schemaBytes > MAX_SCHEMA_BYTES) throw new Error("MCP host tool schemas exceed the size limit");

    this.#catalogueBytes = catalogueBytes;
    this.#schemaBytes = schemaBytes;
    this.#tools.push(...definitions);
    for (const { tool, modelToolName } of offered) {
      this.#routes.set(modelToolName, { server: name, connection, toolName: tool.name });
    }
    const second = wanted.find((tool) => !allowed.includes(tool));
    if (second) log("mcp", `${name}: ${second.tool.name} has the same name as another tool; left out`);
    if (offered.length === 0) return;
    this.#endpoint.serve({
      name,
      tools: offered.map(({ tool }) => tool),
      call: (params) => callTool(connection, params),
    });
    this.apps?.addServer(
      name,
      allowed.map(({ tool, modelToolName, ui }) => ({
        ...{ serverId: name, toolName: tool.name, modelToolName, ui },
        request: (method, params) => connection.request(method, params),
      })),
    );
  }
}

async function callTool(connection: ServerConnection, params: JsonRecord): Promise<JsonRecord> {
  const result = asRecord(await connection.request("tools/call", params));
  if (!result || !asArray(result.content)) throw new Error("Invalid MCP tool result");
  return result;
}

function definitionOf(server: string, tool: ListedTool, name: string): HostToolDefinition {
  const { description, inputSchema } = tool;
  const parameters = asRecord(inputSchema);
  if (!parameters) throw new Error(`Invalid MCP tool schema: ${name}`);
  return {
    name,
    label: `${server}: ${tool.name}`,
    loadMode: "full",
    description: typeof description === "string" ? description : `Call ${tool.name} on ${server}.`,
    parameters,
  };
}

const sizeOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value));
