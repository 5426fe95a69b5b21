/*
 * Shows either the list of known workspaces or the form for connecting to one, switched by a local
 * flag. The list comes from the shared workbench and is read when the page appears. Each row sends
 * its own requests to the host and keeps its own failure, so trouble with one workspace does not
 * mark another. A row can also hand its workspace back to the page, which turns it into a
 * prefilled draft and opens the form.
 */
import { useEffect, useState } from "preact/hooks";
import { stateDirName } from "../../../shared/brand/brand-record.ts";
import { type RemoteWorkspace, targetLabel } from "../../../shared/remote/remote-workspace.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { TaskRow } from "../../ui/forms/task-row.tsx";
import { Icon } from "../../ui/icons.tsx";
import type { MarkState } from "../../ui/mark.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { folderName, remoteFolderName } from "../../words/folders.ts";
import { ConnectHost } from "./connect-host.tsx";
import { draftOf, emptyDraft, hostConnection } from "./state.ts";
import { texts } from "./texts.ts";

/** Lists the connections to other hosts, which can be ended here. */
export default function Hosts() {
  const { host, hosts } = useWorkbench();
  const connection = hostConnection(host);
  const { run, problem } = useAction();
  // An attempt is kept in the connection, not in this component, so one that is already running
  // when the page appears opens the form at once. The flag is only read at the first render; later
  // changes go through setConnecting.
  const [isConnecting, setConnecting] = useState(connection.connecting.value !== null);
  useEffect(() => void run(hosts.read), [hosts]);
  const close = () => setConnecting(false);
  // The draft is replaced before the form opens, and the last failure is cleared because it
  // belonged to the earlier draft. Callers without a draft must pass nothing: handing this
  // directly to onClick would store the event as the draft.
  const connectTo = (draft = emptyDraft()) => {
    connection.problem.value = null;
    connection.draft.value = draft;
    setConnecting(true);
  };
  if (isConnecting) {
    const up = { title: texts.title(), go: close };
    return <ConnectHost heading={(title) => <PageTop title={title} up={up} />} done={close} close={close} />;
  }
  return (
    <>
      <PageTop title={texts.title()}>
        <button type="button" class="button main" onClick={() => connectTo()}>
          <Icon name="plus" />
          {texts.connectTo()}
        </button>
      </PageTop>
      <p class="dim lead">{texts.intro()}</p>
      <Failure message={problem} />
      {hosts.workspaces.value.length === 0 && <p class="faint">{texts.none()}</p>}
      <ul>
        {hosts.workspaces.value.map((workspace) => (
          <HostRow key={workspace.id} workspace={workspace} takeAlong={() => connectTo(draftOf(workspace))} />
        ))}
      </ul>
    </>
  );
}

function HostRow({ workspace, takeAlong }: { workspace: RemoteWorkspace; takeAlong: () => void }) {
  const { host, sessions } = useWorkbench();
  const { run, problem } = useAction();
  const [isForgetting, setForgetting] = useState(false);
  const { id, status } = workspace;
  const name = remoteFolderName(workspace);
  const { mark, state } = conditionOf(workspace);
  // An attempt under way counts as on, so its button ends it instead of starting a second one.
  // Both "error" and "disconnected" offer to reconnect.
  const isOn = status === "connected" || status === "connecting";
  // Sessions belong to a workspace when their cwd is equal to its cwd. One that waits counts as at
  // work too. This only adds a warning to the question; it does not prevent forgetting.
  const isAtWork = sessions.now.value.sessions.some(
    ({ cwd, state }) => cwd === workspace.cwd && (state === "running" || state === "waiting"),
  );
  // A failed request replaces the state text, except under "error", where the workspace's own
  // error is shown instead.
  return (
    <>
      <TaskRow name={name} mark={mark} state={problem && status !== "error" ? problem : state}>
        {isOn ? (
          <button
            type="button"
            class="button"
            onClick={() => run(() => host.request("app/remote/disconnect", { id }))}
          >
            {status === "connecting" ? texts.cancel() : texts.disconnect()}
          </button>
        ) : (
          <button
            type="button"
            class="button quiet"
            onClick={() => run(() => host.request("app/remote/reconnect", { id }))}
          >
            {texts.reconnect()}
          </button>
        )}
        <button type="button" class="button" onClick={takeAlong}>
          {texts.takeAlong()}
        </button>
        <button type="button" class="button" onClick={() => setForgetting(true)}>
          {texts.forget()}
        </button>
      </TaskRow>
      {isForgetting && (
        <Question
          title={texts.forgetTitle(folderName(workspace.cwd))}
          close={() => setForgetting(false)}
          yes={texts.forgetNow()}
          act={() => void run(() => host.request("app/remote/forget", { id }))}
        >
          {isAtWork && <p>{status === "connected" ? texts.forgetStops() : texts.forgetLeaves()}</p>}
          <p>{texts.forgetDetail(`~/${stateDirName()}`)}</p>
        </Question>
      )}
    </>
  );
}

function conditionOf(workspace: RemoteWorkspace): { mark: MarkState; state: string } {
  const { status, error, progress, target, root } = workspace;
  const place = `${targetLabel(target)} · ${root}`;
  switch (status) {
    case "connected":
      return { mark: "idle", state: `${texts.connected()} · ${place}` };
    case "connecting":
      return { mark: "runs", state: progress ?? texts.isConnecting() };
    // Advice replaces the raw error where there is some; otherwise the raw text is shown after the
    // place. Without an error, the place stands alone.
    case "error":
      return { mark: "failed", state: error ? `${place}: ${texts.advice(error) ?? error}` : place };
    case "disconnected":
      return { mark: "idle", state: `${texts.disconnected()} · ${place}` };
  }
}
