/*
 * Shows a note once a session's workspace has been out of reach for a while, with a button to
 * reconnect where no attempt is running. The workspace is looked up by the session's folder, so a
 * session in a local folder finds none and shows nothing.
 */
import { useEffect, useState } from "preact/hooks";
import { targetLabel } from "../../../shared/remote/remote-workspace.ts";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { useAction } from "../../ui/action.tsx";
import { Mark } from "../../ui/mark.tsx";
import { texts } from "./texts.ts";
import "./remote.css";

/** Most lost connections are restored within this time. */
const TOLD_AFTER_MS = 2000;

/** Explains why a session on another host shows nothing new. */
export function LostHost({ session }: { session: Session }) {
  const { host, hosts } = useWorkbench();
  const { run } = useAction();
  const workspace = hosts.workspaces.value.find(({ cwd }) => cwd === session.folder.value);
  const isLost = workspace !== undefined && workspace.status !== "connected";
  const [isTold, setTold] = useState(false);
  // Depends on isLost alone, so a change from "connecting" to "error" does not start the wait
  // again. A connection that is back after 500 ms clears the timer, and the note never appears.
  useEffect(() => {
    setTold(false);
    const timer = isLost ? setTimeout(() => setTold(true), TOLD_AFTER_MS) : undefined;
    return () => clearTimeout(timer);
  }, [isLost]);
  // Effects run after rendering, so isTold can still be true when the connection has just
  // returned. Checking isLost as well removes the note in that same render.
  if (!isLost || !isTold) return null;
  const { id, status, target, error, progress } = workspace;
  const advice = error && texts.advice(error);
  // What keeps a container out of reach has also ended the agent in it.
  const isAtWork = session.status.value === "running" && !(target.kind === "docker" && advice);
  return (
    <div class="place-note" role="status" title={error}>
      <Mark state={status === "connecting" ? "runs" : "failed"} />
      <span class="grow">
        {progress ?? texts.lost(targetLabel(target), isAtWork)} {!progress && advice}
      </span>
      {status !== "connecting" && (
        <button
          type="button"
          class="button quiet"
          onClick={() => run(() => host.request("app/remote/reconnect", { id }))}
        >
          {texts.reconnect()}
        </button>
      )}
    </div>
  );
}
