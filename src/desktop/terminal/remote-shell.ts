import type { Remove } from "../../shell/contract.ts";
import type { ShellCommand } from "./local-shell.ts";

/** A shell on another machine, with the local program that connects to it. */
export interface RemoteShell extends ShellCommand {
  remote: { workspaceId: string; label: string; root: string };
  /** Stops processes there that outlast the local program. */
  cleanUp?(): Promise<unknown>;
}

/** Opens shells through the existing connections to other machines. */
export interface RemoteShells {
  /** Rejects when there is no connection. */
  open(cwd: string): Promise<RemoteShell>;
  onDisconnect(listener: (workspaceId: string) => void): Remove;
}
