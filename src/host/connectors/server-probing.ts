import { t } from "../../shared/language/ui-language.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { hostEnvironment } from "../environment/environment.ts";
import type { ConnectorStatus } from "./connector-status.ts";
import { type McpProbeResult, type ProbeOptions, probeServer } from "./probe/probe-client.ts";
import { emptyFolder, inheritedEnvironment } from "./protocol/outside-project.ts";
import { type ManagedMcpServer, resolveManagedEntry } from "./servers/managed-servers.ts";
import { entryProblem } from "./servers/server-entry.ts";

/** Asks a server for its tools and stores the answer. Never throws. */
export async function probeManagedServer(
  status: ConnectorStatus,
  server: ManagedMcpServer,
  options: ProbeOptions = {},
): Promise<McpProbeResult> {
  const env = options.env ?? inheritedEnvironment();
  const { entry, missing, unresolved } = resolveManagedEntry(server, { env, projectDir: emptyFolder() });
  const refusal = server.error ?? (unresolved ? missingVariables(missing) : entryProblem(entry));
  if (refusal !== undefined) return { ok: false, tools: [], authRequired: false, error: refusal };
  const apps = hostEnvironment().mcpApps === true;
  const signal = AbortSignal.any([status.closing, ...(options.signal ? [options.signal] : [])]);
  const result = await probeServer(entry, { apps, ...options, env, signal });
  if (status.closing.aborted) return result;
  try {
    status.rememberProbe(server.name, result);
  } catch (error) {
    log("mcp", "probe not cached:", errorMessage(error));
  }
  return result;
}

/** The same without a caller that waits for it: the settings show the result. */
export async function probeInBackground(
  status: ConnectorStatus,
  server: ManagedMcpServer,
  options: ProbeOptions,
): Promise<void> {
  const { ok, authRequired, error = "unknown" } = await probeManagedServer(status, server, options);
  // Only the first line is ours: below it is the program's own output, which may hold secrets.
  if (!ok) log("mcp", `probe of ${server.name} failed:`, error.split("\n")[0]);
  if (ok || authRequired) status.notify();
}

/** Why a connector can't start while its definition still contains references. */
export const missingVariables = (names: readonly string[]) =>
  names.length > 0
    ? t(`Variáveis sem valor: ${names.join(", ")}.`, `Variables without a value: ${names.join(", ")}.`)
    : t(
        "Um dos valores contém “${”, que o agente tomaria por uma variável.",
        "One of the values contains “${”, which the agent would take for a variable.",
      );
