import { delimiter, join, sep } from "node:path";
import { loginPath } from "../../host/environment/login-path.ts";
import { isExecutable } from "../../host/harness/child/command/executable.ts";
import type { RemoteToolFile } from "../../host/remote/provisioning/payload.ts";
import { entryTransport, type McpServerEntry } from "../../shared/connectors/server-entry.ts";
import { t } from "../../shared/language/ui-language.ts";

interface PluginPlace {
  destination: string;
  files: readonly RemoteToolFile[];
}

/** Throws unless the server's program exists on this host, among the plugin's files or on the search path. */
export async function requireExecutable(
  entry: McpServerEntry,
  label: string,
  plugin?: PluginPlace,
): Promise<void> {
  if (entryTransport(entry) !== "stdio") return;
  const { command = "" } = entry;
  if (plugin && command.startsWith(plugin.destination + sep)) {
    const path = command.slice(plugin.destination.length + 1).replaceAll(sep, "/");
    if (plugin.files.some((file) => file.path === path && file.executable)) return;
    throw new Error(
      t(
        `O plugin ${label} não inclui o executável remoto.`,
        `Plugin ${label} does not include its remote executable.`,
      ),
    );
  }
  if (!/^[\w.+-]+$/.test(command)) {
    throw new Error(
      t(
        `O comando MCP de ${label} não é portátil. Configure-o diretamente no host remoto.`,
        `The MCP command for ${label} is not portable. Configure it directly on the remote host.`,
      ),
    );
  }
  if (isOnPath(command)) return;
  // The person may have installed the program just now, which often adds its folder to the search path.
  process.env.PATH = await loginPath(process.env);
  if (isOnPath(command)) return;
  throw new Error(
    t(
      `Instale "${command}" no host remoto ou desmarque ${label}.`,
      `Install "${command}" on the remote host or deselect ${label}.`,
    ),
  );
}

const isOnPath = (command: string) =>
  (process.env.PATH ?? "")
    .split(delimiter)
    .some((folder) => folder !== "" && isExecutable(join(folder, command)));
