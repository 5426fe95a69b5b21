import { noAccess } from "../../../shared/remote/host-access.ts";
import type { Session } from "../../store/session/session.ts";
import { LentAccount } from "./lent-account.tsx";
import { LostHost } from "./lost-host.tsx";

/** Shown above the console: why a session on another host can't continue, and what helps. */
export function HostNote({ session }: { session: Session }) {
  return (
    <>
      <LostHost session={session} />
      {session.problem.value === noAccess() && <LentAccount session={session} />}
    </>
  );
}
