import { relative } from "node:path";
import { entryTransport, type McpServerEntry } from "../../shared/connectors/server-entry.ts";
import { t } from "../../shared/language/ui-language.ts";
import { ompMcpToolName } from "../../shared/permissions/mcp-tool-names.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { canonicalPath, isInsideProject } from "../files/path-containment.ts";
import type { ChildMcpConfig, ChildMcpOptions } from "../harness/child/preparation/prepare-spawn.ts";
import type { McpProxyRoute } from "./proxy/route-table.ts";
import { missingVariables } from "./server-probing.ts";
import { oauthCredentialFor } from "./servers/credentials-file.ts";
import { type ManagedMcpServer, resolveManagedEntry } from "./servers/managed-servers.ts";
import { entryProblem } from "./servers/server-entry.ts";

/** Replaces keys in a connector's environment that belong to other programs. */
const SHIELDED_ENV_PLACEHOLDER = "redacted";

interface ChildConfigOptions extends ChildMcpOptions {
  registerRoute(route: McpProxyRoute): string;
}

/** A server is left out of a child's file for this reason. */
class LeftOut extends Error {}

/**
 * The servers as a child of the agent gets them. Those that need a credential get an address of the proxy. A server
 * that can't be used is left out with the reason; the others stay.
 */
export function renderChildMcpConfig(options: ChildConfigOptions): ChildMcpConfig {
  const rendered: Record<string, McpServerEntry> = {};
  const omitted: ChildMcpConfig["omitted"] = [];
  const approvalTools: string[] = [];
  for (const server of options.servers) {
    if (!server.enabled) continue;
    const { name, cached } = server;
    try {
      rendered[name] = childEntry(server, options);
      approvalTools.push(...(cached?.tools ?? []).map((tool) => ompMcpToolName(name, tool.name)));
    } catch (error) {
      omitted.push({ name, reason: errorMessage(error) });
      if (!(error instanceof LeftOut)) log("mcp", `${name}: no proxy route available; left out`);
    }
  }
  const json = `${JSON.stringify({ mcpServers: rendered }, null, 2)}\n`;
  return { json, servers: Object.keys(rendered), omitted, approvalTools };
}

/** Whether requests to the server go through the proxy, which adds the credential. */
export const serverNeedsProxy = ({ transport, auth }: ManagedMcpServer) =>
  transport !== "stdio" && auth !== "none";

function childEntry(server: ManagedMcpServer, options: ChildConfigOptions): McpServerEntry {
  const { env, projectDir } = options;
  if (server.error !== undefined) throw new LeftOut(server.error);
  const resolution = resolveManagedEntry(server, { env, ...(projectDir !== undefined && { projectDir }) });
  const { entry, missing, unresolved } = resolution;
  if (unresolved) throw new LeftOut(missingVariables(missing));
  const problem = entryProblem(entry);
  if (problem !== undefined) throw new LeftOut(problem);
  return entryTransport(entry) === "stdio"
    ? programEntry({ ...entry, ...folderOf(server.entry, entry, projectDir) }, options)
    : remoteEntry(server, entry, options);
}

/**
 * An absolute folder that the person has written is their choice, even if it is the opened project. One that variables
 * lead into the project becomes relative, which tells it from that.
 */
function folderOf(written: McpServerEntry, { cwd }: McpServerEntry, project: string | undefined) {
  const isFilledIn = written.cwd !== cwd && !written.cwd?.startsWith(`\${HOME}/`);
  if (!cwd || !project || !isFilledIn || !isInsideProject(cwd, project)) return {};
  return { cwd: relative(canonicalPath(project), canonicalPath(cwd)) || "." };
}

function programEntry(entry: McpServerEntry, { env, shieldedEnv }: ChildConfigOptions): McpServerEntry {
  const { command, args, cwd, timeout, env: own = {} } = entry;
  if (!command) throw new LeftOut(t("O servidor não tem comando.", "The server has no command."));
  // The program that reads this file replaces a value that is the name of a variable by that variable's value.
  const known = new Set([...Object.keys(env), ...shieldedEnv]);
  const [taken] = Object.entries(own).find(([, value]) => known.has(value)) ?? [];
  if (taken !== undefined) {
    throw new LeftOut(
      t(
        `O valor de ${taken} é o nome de uma variável de ambiente e seria substituído pelo agente.`,
        `The value of ${taken} is the name of an environment variable and would be substituted by the agent.`,
      ),
    );
  }
  const shielded = shieldedEnv.map((name) => [name, SHIELDED_ENV_PLACEHOLDER] as const);
  return {
    type: "stdio",
    command,
    ...(args && { args }),
    env: { ...own, ...Object.fromEntries(shielded) },
    ...(cwd !== undefined && { cwd }),
    ...(timeout !== undefined && { timeout }),
  };
}

function remoteEntry(
  server: ManagedMcpServer,
  { url, headers = {}, timeout }: McpServerEntry,
  { proxyUrl, registerRoute }: ChildConfigOptions,
): McpServerEntry {
  const { name, transport, auth } = server;
  if (!url) throw new LeftOut(t("O servidor não tem URL.", "The server has no URL."));
  const child = { type: transport, url, ...(timeout !== undefined && { timeout }) };
  if (transport === "stdio" || !serverNeedsProxy(server)) return child;
  const oauth = auth === "oauth";
  if (oauth && !oauthCredentialFor(name, url)) {
    throw new LeftOut(t("O conector ainda não foi conectado.", "The connector is not connected yet."));
  }
  if (proxyUrl === undefined) {
    throw new LeftOut(
      t("O proxy de conectores não está disponível.", "The connector proxy is not available."),
    );
  }
  const token = registerRoute({ name, transport, upstreamUrl: url, headers, oauth });
  return { ...child, url: `${proxyUrl}/${token}` };
}
