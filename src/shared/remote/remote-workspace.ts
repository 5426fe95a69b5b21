import type { RemoteTarget } from "../sessions/remote-target.ts";

type RemoteStatus = "disconnected" | "connecting" | "connected" | "error";

/** A folder on another host, as the person sees it. */
export interface RemoteWorkspace {
  id: string;
  target: RemoteTarget;
  /** As it was entered; after a connection its real path there. */
  root: string;
  /** What sessions there have for their folder. */
  cwd: string;
  label: string;
  status: RemoteStatus;
  /** What the host called itself when it was reached last. */
  serverId?: string;
  runtimeVersion?: string;
  /** Why the last attempt failed. */
  error?: string;
  /** What the attempt in progress does. */
  progress?: string;
}

/** "ana@estufa:2222", "WSL · Debian", "Docker · ensaio". */
export function targetLabel(target: RemoteTarget): string {
  switch (target.kind) {
    case "ssh": {
      const { user, host, port } = target;
      return `${user ? `${user}@` : ""}${host}${port ? `:${port}` : ""}`;
    }
    case "wsl":
      return `WSL · ${target.distribution}`;
    case "docker":
      return `Docker · ${target.container.slice(0, 32)}`;
  }
}

/** What the person takes along to a host, by ids. */
export interface RemoteToolSelection {
  skills: string[];
  plugins: string[];
  mcpServers: string[];
  providers: string[];
  includeCredentials: boolean;
}

interface Candidate {
  id: string;
  label: string;
}

/** `hasCredentials`: some of it travels only when the person says so. */
type CandidateWithSecrets = Candidate & { hasCredentials: boolean };

/** What can be taken along. */
export interface RemoteProvisionCandidates {
  skills: Candidate[];
  plugins: CandidateWithSecrets[];
  mcpServers: CandidateWithSecrets[];
  providers: CandidateWithSecrets[];
}

/** The two that stand for the person's access to the gateway; only one of them can travel. */
export const GATEWAY_KEY_PROVIDER = "gateway-api-key";
export const ACCOUNT_PROVIDER = "desktop-account";
