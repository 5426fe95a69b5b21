import { type ReadonlySignal, signal } from "@preact/signals";
import type { RemoteWorkspace } from "../../../shared/remote/remote-workspace.ts";
import type { Host } from "../../host/bridge.ts";
import { nameRemoteFolders } from "../../ui/words/folders.ts";

/** The folders on other hosts that were connected once. */
export interface RemoteHosts {
  readonly workspaces: ReadonlySignal<readonly RemoteWorkspace[]>;
  read(): Promise<void>;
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
  return { workspaces, read };
}
