import { useEffect } from "preact/hooks";
import { ACCOUNT_PROVIDER } from "../../../shared/remote/remote-workspace.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { hostConnection } from "./state.ts";

/** A host keeps a lent account only as long as its program runs, so each new session asks again. */
export function LentAccount() {
  const { candidates, lendsAccount, readCandidates } = hostConnection(useWorkbench().host);
  // Without the list there is nothing to lend.
  useEffect(() => void readCandidates().catch(() => undefined), [readCandidates]);
  const account = candidates.value?.providers.find(({ id }) => id === ACCOUNT_PROVIDER);
  if (!account) return null;
  return (
    <label class="check">
      <input
        type="checkbox"
        checked={lendsAccount.value}
        onChange={(event) => {
          lendsAccount.value = event.currentTarget.checked;
        }}
      />
      {account.label}
    </label>
  );
}
