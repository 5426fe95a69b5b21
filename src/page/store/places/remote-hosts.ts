import { type ReadonlySignal, signal } from "@preact/signals";
import type { RemoteWorkspace } from "../../../shared/remote/remote-workspace.ts";
import { isRemoteCwd } from "../../../shared/sessions/remote-target.ts";
import type { Host } from "../../host/bridge.ts";
import { nameRemoteFolders } from "../../words/folders.ts";

/** Folders on other hosts that have been connected. */
export interface RemoteHosts {
  readonly workspaces: ReadonlySignal<readonly RemoteWorkspace[]>;
  read(): Promise<void>;
  /**
   * Changes each time the folder can be reached again, undefined while it can't: components that read it then load
   * their data again.
   */
  reach(folder: string): number | undefined;
}

export function createRemoteHosts(host: Host): RemoteHosts {
  const workspaces = signal<readonly RemoteWorkspace[]>([]);
  const read = async () => {
    const answer = await host.request("app/remote/list");
    workspaces.value = answer.workspaces;
    nameRemoteFolders(answer.workspaces);
  };
  host.onShellEvent((event) => {
    if (event.kind === "remote-changed") void read().catch(console.error);
  });
  return {
    workspaces,
    read,
    reach(folder) {
      if (!isRemoteCwd(folder)) return 0;
      const workspace = workspaces.value.find(({ cwd }) => cwd === folder);
      return workspace?.status === "connected" ? (workspace.connectedAt ?? 0) : undefined;
    },
  };
}
