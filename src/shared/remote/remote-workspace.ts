import type { RemoteTarget } from "../sessions/remote-target.ts";

type RemoteStatus = "disconnected" | "connecting" | "connected" | "error";

/** A folder on another host, as the person sees it. */
export interface RemoteWorkspace {
  id: string;
  target: RemoteTarget;
  /** The path as it was entered, and after a connection the real path there. */
  root: string;
  /** The `folder` of sessions there. */
  cwd: string;
  label: string;
  status: RemoteStatus;
  /** The host's identity when it was last reached. */
  serverId?: string;
  runtimeVersion?: string;
  /** When its latest connection was made. */
  connectedAt?: number;
  /** Why the last attempt failed. */
  error?: string;
  /** The present step of connecting. */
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
      return `Docker · ${(target.name ?? target.container).slice(0, 32)}`;
  }
}

/** What the person sends along to a host, by ids. */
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

/** `hasCredentials`: parts of it are only sent with the person's permission. */
type CandidateWithSecrets = Candidate & { hasCredentials: boolean };

/** Everything that can be sent to a host. */
export interface RemoteProvisionCandidates {
  skills: Candidate[];
  plugins: CandidateWithSecrets[];
  mcpServers: CandidateWithSecrets[];
  providers: CandidateWithSecrets[];
}

/** The person's two ways to use the gateway, only one of which can be sent. */
export const GATEWAY_KEY_PROVIDER = "gateway-api-key";
export const ACCOUNT_PROVIDER = "desktop-account";
