import type { Remove } from "../../shell/contract.ts";
import type { ShellCommand } from "./local-shell.ts";

/** A shell on another machine: the program here that leads there. */
export interface RemoteShell extends ShellCommand {
  remote: { workspaceId: string; label: string; root: string };
  /** Ends there what the program's own end leaves running. */
  cleanUp?(): Promise<unknown>;
}

/** Whoever keeps the connections to other machines. */
export interface RemoteShells {
  /** Rejects while there is no connection. */
  open(cwd: string): Promise<RemoteShell>;
  onDisconnect(listener: (workspaceId: string) => void): Remove;
}
