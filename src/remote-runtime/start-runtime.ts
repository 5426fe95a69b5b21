/*
 * Prepares the process for one folder and then builds its runtime. The paths and the agent's
 * version are checked first, the process-wide environment is set next, and the stored state is
 * restored before the runtime exists to answer requests. The check for model access is handed to
 * the runtime, which calls it before turns and before requests that need a model.
 */
import { execFile } from "node:child_process";
import { realpath } from "node:fs/promises";
import { promisify } from "node:util";
import { Connectors } from "../host/connectors/connectors.ts";
import { setLogSink } from "../host/diagnostics/log.ts";
import { createHostEngine } from "../host/engine/host-engine.ts";
import { type HostEnvironment, setHostEnvironment } from "../host/environment/environment.ts";
import { searchFilesOnDisk } from "../host/files/file-search.ts";
import { readHarnessProviderRegistryQuietly } from "../host/models/custom-providers.ts";
import { pluginMcpServers } from "../host/plugins/plugin-servers.ts";
import { HARNESS_VERSION } from "../host/remote/protocol/versions.ts";
import { restoreAttachmentOwners } from "../host/sessions/attachments/attachment-owners.ts";
import { restoreSessionList } from "../host/sessions/restored-list.ts";
import { gatewayEndpoint } from "../host/settings/credential-provider.ts";
import { getSettings } from "../host/settings/host-settings.ts";
import { setAsideBrokenState } from "../host/state/broken-state.ts";
import { setLanguage, t } from "../shared/language/ui-language.ts";
import { isCustomModel } from "../shared/models/harness-provider.ts";
import { noAccess } from "../shared/remote/host-access.ts";
import { workspaceFolder } from "./requests/inside.ts";
import { RemoteRuntime, type RemoteRuntimeOptions } from "./runtime.ts";

const VERSION_TIMEOUT_MS = 15_000;

/** Makes this process the host of one folder. */
export async function startRemoteRuntime({
  ompPath,
  ...options
}: RemoteRuntimeOptions & { ompPath: string }): Promise<RemoteRuntime> {
  // Symbolic links are resolved once here, and the result replaces `options.root` below, so the
  // runtime works with the real path throughout.
  const root = await workspaceFolder(await realpath(options.root), undefined);
  const harness = await realpath(ompPath);
  // A binary that can't be run, exits with an error or takes longer than 15 seconds makes this
  // reject, and the start ends here.
  const { stdout } = await promisify(execFile)(harness, ["--version"], { timeout: VERSION_TIMEOUT_MS });
  // Takes the first three-part number: "agent/1.2.3" gives "1.2.3", while "v1.2.3" gives nothing,
  // as there is no word boundary after the "v". No number counts as a mismatch.
  if (/\b\d+\.\d+\.\d+\b/.exec(stdout)?.[0] !== HARNESS_VERSION) {
    throw new Error("The remote agent runtime version does not match this desktop build.");
  }
  // Nothing process-wide is changed before this point, so a failed check leaves no half-made setup
  // behind.
  setHostEnvironment(runtimeEnvironment(root, harness));
  setLogSink(() => {});
  setAsideBrokenState();
  await restoreSessionList();
  await restoreAttachmentOwners();
  setLanguage(getSettings().language);
  const connectors = new Connectors({ pluginServers: pluginMcpServers });
  return new RemoteRuntime(
    { ...options, root },
    { createEngine: (sink) => createHostEngine(sink, { connectors }), assertReady: assertModelAccess },
  );
}

/** The host's environment on a machine without a screen. */
export const runtimeEnvironment = (root: string, harness: string): Partial<HostEnvironment> => ({
  // The path checked at the start is used, whatever the settings say.
  configuredHarnessBin: () => harness,
  searchFiles: async (query, cwd, limit) =>
    searchFilesOnDisk(await workspaceFolder(root, cwd), query, limit, root),
  openExternal: async () => false,
});

/**
 * Throws before the start when the person has sent no provider for the model; the agent's own error would be less
 * clear.
 */
export function assertModelAccess(model: string): void {
  const { providers } = readHarnessProviderRegistryQuietly();
  // Only the first slash separates: "mine/org/large" gives the provider "mine" and the name
  // "org/large", which the message shows.
  const [providerId = "", ...name] = model.split("/");
  if (isCustomModel(model) && !providers.some(({ id }) => id === providerId)) {
    throw new Error(
      t(
        `Este host não tem o provedor de “${name.join("/")}”. Escolha outro modelo, ou transfira o provedor: em Ajustes, Hosts remotos, “Transferir ferramentas…”.`,
        `This host does not have the provider of “${name.join("/")}”. Choose another model, or transfer the provider: in Settings, Remote hosts, “Transfer tools…”.`,
      ),
    );
  }
  // For a model that isn't custom, a gateway credential or any one provider is enough. The empty
  // model, meaning the default, is normally decided here.
  if (gatewayEndpoint().credential || providers.length > 0) return;
  throw new Error(noAccess());
}
