import { useEffect } from "preact/hooks";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { focusConsole } from "../../ui/keyboard/regions.ts";
import { ConnectHost } from "./connect-host.tsx";
import { emptyDraft, hostConnection } from "./state.ts";
import { texts } from "./texts.ts";

/** Connects to a host for a new session, whose text is kept. */
export function ConnectPlace({ session }: { session: Session }) {
  const { host, projects } = useWorkbench();
  const { isOpen, draft, problem } = hostConnection(host);
  const close = () => {
    isOpen.value = false;
    focusConsole();
  };
  useEffect(() => {
    // A failure that the person has seen is not shown again at the next new session.
    const leave = () => {
      if (problem.peek() === null) return;
      problem.value = null;
      isOpen.value = false;
    };
    return leave;
  }, [isOpen, problem]);
  return (
    <ConnectHost
      heading={(title) => <h2>{title}</h2>}
      done={({ cwd }) => {
        draft.value = emptyDraft();
        // The person may have chosen another folder meanwhile.
        if (!isOpen.peek()) return;
        projects.choose(session, cwd);
        close();
      }}
      close={close}
      elsewhere={texts.otherFolder()}
    />
  );
}
