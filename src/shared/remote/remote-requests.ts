import type { Method, Nothing } from "../protocol/method.ts";
import type { RemoteTarget } from "../sessions/remote-target.ts";
import type { RemoteProvisionCandidates, RemoteToolSelection, RemoteWorkspace } from "./remote-workspace.ts";

/** Folders on other hosts. */
export interface RemoteMethods {
  "app/remote/list": Method<undefined, { workspaces: RemoteWorkspace[] }>;
  "app/remote/provisioning": Method<{ cwd?: string }, RemoteProvisionCandidates>;
  /** Answers when the host is connected and has what was selected. */
  "app/remote/attach": Method<
    { requestId: string; target: RemoteTarget; root: string; provisioning?: RemoteToolSelection },
    { workspace: RemoteWorkspace }
  >;
  "app/remote/cancel": Method<{ requestId: string }, Nothing>;
  "app/remote/forget": Method<{ id: string }, Nothing>;
  /** Without `workspace` when it is unknown. */
  "app/remote/disconnect": Method<{ id: string }, { workspace?: RemoteWorkspace }>;
  "app/remote/reconnect": Method<{ id: string }, { workspace?: RemoteWorkspace }>;
}
