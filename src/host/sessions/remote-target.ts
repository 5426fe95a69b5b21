/** How to reach a remote host. */
export type RemoteTarget =
  | { kind: "ssh"; host: string; user?: string; identityFile?: string; port?: number }
  | { kind: "wsl"; distribution: string }
  | { kind: "docker"; container: string; context?: string };

/** Where a remote session lives. */
export interface RemoteSessionLink {
  workspaceId: string;
  sessionId: string;
  target: RemoteTarget;
  root: string;
  serverId?: string;
}
