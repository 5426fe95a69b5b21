import { useEffect } from "preact/hooks";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { LentAccount } from "./lent-account.tsx";
import { LostHost } from "./lost-host.tsx";

/** The choices for a known host of a new session: its connection, and whether it may use the account. */
export function HostChoice({ session }: { session: Session }) {
  const { host, hosts } = useWorkbench();
  const workspace = hosts.workspaces.value.find(({ cwd }) => cwd === session.folder.value);
  const id = workspace?.id ?? "";
  useEffect(() => {
    // Connects already, so that its branches can be chosen. The workspace shows why it failed.
    if (workspace?.status === "disconnected")
      host.request("app/remote/reconnect", { id }).catch(() => undefined);
  }, [host, id]);
  return (
    <>
      <LostHost session={session} />
      <LentAccount session={session} />
    </>
  );
}
