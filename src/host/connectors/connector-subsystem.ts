import type { BridgeServices } from "../bridge/bridge-services.ts";
import type { Subsystem } from "../bridge/subsystem.ts";
import { Connectors } from "./connectors.ts";
import { askForTools, configurationRequests } from "./requests/configuration-requests.ts";
import { signInRequests } from "./requests/sign-in-requests.ts";
import type { ListPluginServers } from "./servers/managed-servers.ts";

/** The connectors on the page and with the agent, and what plugins need of them. */
export function connectors(host: BridgeServices, pluginServers: ListPluginServers) {
  const all = new Connectors({
    pluginServers,
    changed(settings) {
      host.push({ kind: "mcp-changed", settings });
      // Sessions get the changed connectors with their next child.
      host.agent.refreshLocalProviderConfiguration();
    },
  });
  return {
    requests: { ...configurationRequests(all), ...signInRequests(all) },
    carriesOut: { connectors: all },
    servesFrame: (address) => all.servesFrame(address),
    dispose: () => all.dispose(),
    /** Tells the page that other servers may be there now. */
    changed: () => void all.status.notify(),
    /** Asks a server for its tools, so that its state in the settings is up to date. */
    probe: (name: string) => void askForTools(all, name),
  } satisfies Subsystem & Record<"changed" | "probe", unknown>;
}
