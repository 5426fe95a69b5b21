import type { Remove } from "../../shell/contract.ts";
import type { ShellCommand } from "./local-terminal.ts";

/** A shell on another machine, with the local program that connects to it. */
export interface RemoteTerminal extends ShellCommand {
  remote: { workspaceId: string; label: string; root: string };
  /** Stops processes there that outlast the local program. */
  cleanUp?(): Promise<unknown>;
}

/** Opens shells through the existing connections to other machines. */
export interface RemoteTerminals {
  /** Rejects when there is no connection. */
  open(cwd: string): Promise<RemoteTerminal>;
  onDisconnect(listener: (workspaceId: string) => void): Remove;
}
