import { delimiter, join, sep } from "node:path";
import { isExecutable } from "../../host/harness/child/command/executable.ts";
import type { RemoteToolFile } from "../../host/remote/provisioning/payload.ts";
import { entryTransport, type McpServerEntry } from "../../shared/connectors/server-entry.ts";
import { t } from "../../shared/language/ui-language.ts";

interface PluginPlace {
  destination: string;
  files: readonly RemoteToolFile[];
}

/** Fails unless this host has the program that a server is: among a plugin's files, or on the PATH. */
export function requireExecutable(entry: McpServerEntry, label: string, plugin?: PluginPlace): void {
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
  const folders = (process.env.PATH ?? "").split(delimiter).filter((folder) => folder !== "");
  if (folders.some((folder) => isExecutable(join(folder, command)))) return;
  throw new Error(
    t(
      `Instale "${command}" no host remoto ou desmarque ${label}.`,
      `Install "${command}" on the remote host or deselect ${label}.`,
    ),
  );
}
