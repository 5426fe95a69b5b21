import type { Session } from "../../store/session/session.ts";
import type { Workbench } from "../../store/workbench.ts";
import { hostConnection } from "./state.ts";

/** Connects to the folder of a session before its next request. */
export async function prepareHost(
  { host, hosts }: Workbench,
  session: Session,
  stopped: AbortSignal,
): Promise<void> {
  const workspace = hosts.workspaces.peek().find(({ cwd }) => cwd === session.folder.peek());
  if (workspace) await hostConnection(host).prepare(workspace, stopped);
}
