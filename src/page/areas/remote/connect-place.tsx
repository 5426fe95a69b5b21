import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { focusConsole } from "../../ui/keyboard/regions.ts";
import { ConnectHost } from "./connect-host.tsx";
import { emptyDraft, hostConnection } from "./state.ts";

/** Connecting while a new session waits; what was written for it stays. */
export function ConnectPlace({ session }: { session: Session }) {
  const { host, projects } = useWorkbench();
  const { isOpen, draft } = hostConnection(host);
  const close = () => {
    isOpen.value = false;
    focusConsole();
  };
  return (
    <ConnectHost
      heading={(title) => <h2>{title}</h2>}
      done={({ cwd }) => {
        projects.choose(session, cwd);
        draft.value = emptyDraft();
        close();
      }}
      close={close}
    />
  );
}
