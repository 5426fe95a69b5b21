import { ACCOUNT_PROVIDER } from "../../../shared/remote/remote-workspace.ts";
import type { Session } from "../../store/session/session.ts";
import type { Workbench } from "../../store/workbench.ts";
import { hostConnection } from "./state.ts";

/** Connects to the folder of a new session, and lends the person's account to a host that has forgotten it. */
export async function prepareHost(
  { host, hosts }: Workbench,
  session: Session,
  stopped: AbortSignal,
): Promise<void> {
  const workspace = hosts.workspaces.peek().find(({ cwd }) => cwd === session.folder.peek());
  if (!workspace) return;
  const { lendsAccount, candidates } = hostConnection(host);
  const hasAccount = candidates.peek()?.providers.some(({ id }) => id === ACCOUNT_PROVIDER);
  const isLent = lendsAccount.peek() && hasAccount;
  if (workspace.status === "connected" && !isLent) return;
  const requestId = crypto.randomUUID();
  stopped.addEventListener("abort", () => void host.request("app/remote/cancel", { requestId }));
  const { target, root } = workspace;
  const nothing = { skills: [], plugins: [], mcpServers: [] };
  await host.request("app/remote/attach", {
    ...{ requestId, target, root },
    ...(isLent && {
      provisioning: { ...nothing, providers: [ACCOUNT_PROVIDER], includeCredentials: true },
    }),
  });
}
