import { useEffect } from "preact/hooks";
import { ACCOUNT_PROVIDER } from "../../../shared/remote/remote-workspace.ts";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { hostConnection } from "./state.ts";

/** Whether the session's host may use the person's account. The host forgets it when its program ends. */
export function LentAccount({ session }: { session: Session }) {
  const { host, hosts } = useWorkbench();
  const { borrowers, candidates, lend, readCandidates } = hostConnection(host);
  const { id = "" } = hosts.workspaces.value.find(({ cwd }) => cwd === session.folder.value) ?? {};
  // If the list can't be read, there is no account to offer.
  useEffect(() => void readCandidates().catch(() => undefined), [readCandidates]);
  const account = candidates.value?.providers.find((provider) => provider.id === ACCOUNT_PROVIDER);
  if (!account) return null;
  return (
    <label class="check">
      <input
        type="checkbox"
        checked={borrowers.value.has(id)}
        onChange={(event) => lend(id, event.currentTarget.checked)}
      />
      {account.label}
    </label>
  );
}
