/*
 * Leads the person through connecting to a folder on another host. ConnectHost shows one of three
 * views: the progress while an attempt runs, the failure with help when a problem is set, and
 * otherwise the form. All of them work on the draft and the problem of the one connection that
 * hostConnection gives for the host, so a failure keeps what was typed and clearing the problem
 * leads back to the form. The address of a new host is also stored in the layout until the
 * connection succeeds.
 */
import type { ComponentChildren } from "preact";
import { useEffect, useRef, useState } from "preact/hooks";
import type { RemoteWorkspace } from "../../../shared/remote/remote-workspace.ts";
import type { RemoteTarget } from "../../../shared/sessions/remote-target.ts";
import type { RemoteHosts } from "../../store/places/remote-hosts.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { NOTHING_WRITTEN } from "../../store/writing/writing.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { useAnnounced } from "../../ui/announce.tsx";
import { secondClock } from "../../ui/clock.ts";
import { copyText } from "../../ui/copy.ts";
import { Field, Pick, TextField } from "../../ui/forms/field.tsx";
import { Icon } from "../../ui/icons.tsx";
import { Loaded } from "../../ui/loaded.tsx";
import { Mark } from "../../ui/mark.tsx";
import { elapsedText } from "../../words/times.ts";
import { type Connecting, draftOf, type HostDraft, hostConnection, targetOf } from "./state.ts";
import { steps, texts } from "./texts.ts";
import { ToolChoice } from "./tool-choice.tsx";
import "./remote.css";

interface ConnectProps {
  /** Renders the heading in the style of the surrounding page. */
  heading: (title: string) => ComponentChildren;
  /**
   * Called once the connection has succeeded, after the stored address has been cleared.
   */
  done: (workspace: RemoteWorkspace) => void;
  /**
   * Leaves this view and nothing more: a running attempt is stopped by the connection's cancel,
   * not by this.
   */
  close: () => void;
  /** A word for what the person can do here while the connection is being made. */
  elsewhere?: string;
}

/** Connects to a folder on another host, from the host's name to the finished connection. */
export function ConnectHost({ heading, done, close, elsewhere }: ConnectProps) {
  const { host, hosts } = useWorkbench();
  const connection = hostConnection(host);
  // Has to run before the draft is read below, because on the first render it may fill the draft
  // from what was stored.
  const forget = useKeptAddress();
  const { draft, connecting, problem, cancel } = connection;
  // Without a workspace the attempt did not succeed. The stored address then stays, and the view
  // follows from the connection's state.
  const connect = async () => {
    const workspace = await connection.connect();
    if (!workspace) return;
    forget();
    done(workspace);
  };
  const attempt = connecting.value;
  const { address } = draft.value;
  // Clears the problem as well, since it lives in the connection and would otherwise greet the
  // person at the next opening.
  const leaveByKey = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    problem.value = null;
    close();
  };
  // Tested before the problem, so a running attempt is what the person sees even if a problem were
  // still set.
  if (attempt) {
    return (
      <div class="connect-host">
        {heading(texts.connecting(address))}
        <Progress attempt={attempt} />
        <div class="actions">
          <span class="dim grow">{texts.firstTime()}</span>
          {elsewhere && (
            <button type="button" class="button" onClick={close}>
              {elsewhere}
            </button>
          )}
          <button type="button" class="button quiet" onClick={cancel}>
            {texts.cancel()}
          </button>
        </div>
      </div>
    );
  }
  // An attempt can also fail after the host was reached, while things are being taken along. If
  // the target is connected by now, the heading says that instead of calling the connection
  // failed.
  if (problem.value !== null) {
    return (
      <form class="connect-host" ref={takeKeyboard} onKeyDown={leaveByKey}>
        {heading(isConnected(hosts, targetOf(draft.value)) ? texts.notTaken(address) : texts.failed(address))}
        <Failure message={problem.value} />
        <Help reason={problem.value} tryAgain={connect} close={close} />
      </form>
    );
  }
  return (
    <div class="connect-host">
      {heading(draft.value.isKnown ? texts.takeAlongTo(address) : texts.connectTo())}
      <HostForm connect={connect} close={close} />
    </div>
  );
}

/**
 * The name under which the layout keeps the form; reading, storing and clearing must use the same
 * one.
 */
const KEPT_AS = "host";

/**
 * Stores the address of a new host until it is connected, also over a restart. What the person wants to take along is
 * not stored: that is decided at each connection.
 */
function useKeptAddress(): () => void {
  const { host, layout } = useWorkbench();
  const { draft, change } = hostConnection(host);
  // The initializer of useState serves as a step that runs once, during the first render. In an
  // effect it would come too late: HostForm decides at its first render whether to show the key
  // field. A draft that is already begun is not overwritten.
  useState(() => {
    const { form } = layout.draftOf(KEPT_AS);
    // The types fit, since only this form stores fields under this name.
    if (form && !isBegun(draft.peek())) change(form as Partial<HostDraft>);
  });
  const { kind, address, keyFile, context, root, isKnown } = draft.value;
  useEffect(() => {
    // A known host is already in the list and needs no stored address.
    if (isKnown) return;
    const form = { kind, address, keyFile, context, root };
    // If nothing is begun, only NOTHING_WRITTEN is stored, which also removes an address that the
    // person has deleted again.
    layout.keepDraft(KEPT_AS, { ...NOTHING_WRITTEN, ...(isBegun(draft.peek()) && { form }) });
  }, [kind, address, keyFile, context, root, isKnown]);
  return () => layout.keepDraft(KEPT_AS, NOTHING_WRITTEN);
}

/**
 * Kind and folder do not count, so changing only these stores nothing. Spaces do not count either:
 * an address of " " is not begun.
 */
const isBegun = ({ address, keyFile, context, isKnown }: HostDraft) =>
  isKnown || `${address}${keyFile}${context}`.trim() !== "";

function HostForm({ connect, close }: { connect: () => void; close: () => void }) {
  const { host } = useWorkbench();
  const { draft, change, readCandidates } = hostConnection(host);
  const { run, problem } = useAction();
  // Starts open if the draft already has a key file, as after a refused key; otherwise the button
  // below opens it.
  const [hasOwnKey, setOwnKey] = useState(draft.value.keyFile !== "");
  const form = useRef<HTMLFormElement>(null);
  // Runs once per opening. The focus goes to the first text field, so the person can type the
  // address straight away.
  useEffect(() => {
    void run(readCandidates);
    form.current?.querySelector<HTMLInputElement>("input.text-field")?.focus();
  }, []);
  const { kind, address, root } = draft.value;
  const names = { ssh: texts.host(), docker: texts.container(), wsl: texts.distribution() };
  const kinds: [HostDraft["kind"], string][] = [
    ["ssh", "SSH"],
    ["docker", texts.container()],
  ];
  // WSL exists only on Windows, so the choice is left out on other platforms.
  if (host.bootstrap.platform === "win32") kinds.push(["wsl", "WSL"]);
  return (
    <form
      ref={form}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        connect();
      }}
      onKeyDown={(event) => {
        // Keeps what was typed: closing does not touch the draft.
        if (event.key !== "Escape") return;
        event.preventDefault();
        close();
      }}
    >
      <div class="host-form">
        <Field label={texts.kind()}>
          {(id) => <Pick labelledBy={id} choices={kinds} chosen={kind} choose={(kind) => change({ kind })} />}
        </Field>
        <DraftField label={names[kind]} field="address" {...(kind === "ssh" && { help: texts.hostHelp() })} />
        {kind === "docker" && (
          <DraftField label={texts.context()} field="context" help={texts.contextHelp()} />
        )}
        {kind === "ssh" && hasOwnKey && (
          <DraftField label={texts.keyFile()} field="keyFile" help={texts.keyHelp()} />
        )}
        <DraftField label={texts.folder()} field="root" />
        <ToolChoice />
      </div>
      <Failure message={problem} />
      <div class="actions">
        {kind === "ssh" && !hasOwnKey && (
          <button type="button" class="button" onClick={() => setOwnKey(true)}>
            {texts.otherKey()}
          </button>
        )}
        <span class="grow" />
        <button type="button" class="button quiet" onClick={close}>
          {texts.cancel()}
        </button>
        <button type="submit" class="button main" disabled={address.trim() === "" || root.trim() === ""}>
          {draft.value.isKnown ? texts.takeNow() : texts.connect()}
        </button>
      </div>
    </form>
  );
}

interface DraftFieldProps {
  label: string;
  /**
   * Only the draft's text entries are allowed, since DraftField shows the value in a text field
   * and writes back a string.
   */
  field: "address" | "context" | "keyFile" | "root";
  help?: string;
}

/**
 * Binds one text field to the draft. The computed key changes that entry alone: typing "box" into
 * the address calls change with address set to "box".
 */
function DraftField({ field, ...words }: DraftFieldProps) {
  const { draft, change } = hostConnection(useWorkbench().host);
  return (
    <TextField {...words} value={draft.value[field]} change={(written) => change({ [field]: written })} />
  );
}

/** Takes the focus, unless the person is typing elsewhere. */
function takeKeyboard(view: HTMLElement | null): void {
  // If nothing has the focus, the body is the active element. The function is declared outside the
  // component, so Preact calls it when the view appears and, with null, when it goes, but not at
  // each render.
  if (document.activeElement === document.body) view?.querySelector<HTMLElement>(".button.main")?.focus();
}

/** Compares targets as the person writes them, since the host knows a connected container by its identity. */
const isConnected = ({ workspaces }: RemoteHosts, wanted: RemoteTarget) =>
  workspaces.value.some(
    (workspace) =>
      workspace.status === "connected" &&
      JSON.stringify(targetOf(draftOf(workspace))) === JSON.stringify(wanted),
  );

/** The host reports its progress as a text; steps that it has not reported are still to come. */
function Progress({ attempt }: { attempt: Connecting }) {
  const { hosts } = useWorkbench();
  const told = hosts.workspaces.value.find(({ status }) => status === "connecting")?.progress;
  // These texts are compared with the host's report, so the wording of a step must be the same on
  // both sides.
  const names = [steps.reach(), steps.check(), steps.start()];
  const isReached = isConnected(hosts, attempt.target);
  // Taking things along is a fourth step that shows up only when the host is reached.
  if (isReached) names.push(texts.taking());
  // If the report equals the second name, current is 1: the first step has its check mark, the
  // second runs, the third is idle. A missing or unfamiliar report gives -1, which is raised to 0,
  // the first step. Once reached, the last of the four names is current.
  const current = isReached ? names.length - 1 : Math.max(0, names.indexOf(told ?? ""));
  useAnnounced(names[current] ?? "");
  return (
    <ol class="connect-steps">
      {names.map((name, index) => (
        <li key={name} aria-current={index === current ? "step" : undefined}>
          {index < current ? <Icon name="check" /> : <Mark state={index === current ? "runs" : "idle"} />}
          <span class="grow">{name}</span>
          {index === current && (
            <span class="faint number">{elapsedText(secondClock.value - attempt.startedAt)}</span>
          )}
        </li>
      ))}
    </ol>
  );
}

/** The action that helps with a failure, if there is one. */
function Help({ reason, tryAgain, close }: { reason: string; tryAgain: () => void; close: () => void }) {
  const workbench = useWorkbench();
  const { draft, problem } = hostConnection(workbench.host);
  const [isTerminalOpen, setTerminalOpen] = useState(false);
  const target = targetOf(draft.value);
  // There may be no terminal area; the command is then still shown, but without the button that
  // opens one.
  const terminal = workbench.areas.find((area) => area.kind === "panel" && area.id === "terminal");
  // For a changed key, ssh prints this warning and also "Host key verification failed". The
  // changed key is therefore tested first and excluded from isUnknown, or the person would be told
  // to accept the host as a new one.
  const hasOtherKey = target.kind === "ssh" && reason.includes("HOST IDENTIFICATION HAS CHANGED");
  const isUnknown = target.kind === "ssh" && !hasOtherKey && reason.includes("Host key verification failed");
  // With the bracket, it matches ssh's refusal to log in, such as "Permission denied (publickey)",
  // and not a plain file error.
  const isRefused = target.kind === "ssh" && reason.includes("Permission denied (");
  // ENOENT at the start of a program, as in "spawn ssh ENOENT", means that the program is missing
  // and not the folder.
  const isMissing = reason.includes("ENOENT") && !reason.startsWith("spawn ");
  // Clearing the problem is enough to return to the form, because ConnectHost chooses its view by
  // it.
  const change = () => {
    problem.value = null;
  };
  const command = isUnknown ? sshCommand(target) : "";
  const advice = texts.advice(reason);
  return (
    <>
      {isUnknown && <p>{texts.unknownHost(target.host)}</p>}
      {isUnknown && <code class="code">{command}</code>}
      {hasOtherKey && <p>{texts.changedHost(target.host)}</p>}
      {isRefused && <p>{texts.refusedKey()}</p>}
      {isMissing && <p>{texts.missingFolder(draft.value.root)}</p>}
      {advice && <p>{advice}</p>}
      {isTerminalOpen && terminal?.kind === "panel" && (
        <div class="host-terminal">
          <Loaded load={terminal.load} props={{ session: workbench.sessions.draft() }} />
        </div>
      )}
      <div class="actions">
        {isUnknown && terminal && !isTerminalOpen && (
          <button
            type="button"
            class="button main"
            onClick={() => {
              // The command is copied before the terminal opens, so it only needs to be pasted
              // there. From then on "Try again" is the main button.
              void copyText(command);
              setTerminalOpen(true);
            }}
          >
            <Icon name="terminal" />
            {texts.openTerminal()}
          </button>
        )}
        {isRefused && (
          <button
            type="button"
            class="button main"
            onClick={() => {
              // HostForm shows the key field only if keyFile is not empty when it opens. An empty
              // one therefore gets the beginning of the usual path, while a path that was already
              // written is kept.
              draft.value = { ...draft.peek(), keyFile: draft.peek().keyFile || "~/.ssh/" };
              change();
            }}
          >
            {texts.otherKey()}
          </button>
        )}
        <button
          type="button"
          class={isRefused || isMissing || (isUnknown && !isTerminalOpen) ? "button quiet" : "button main"}
          onClick={tryAgain}
        >
          {texts.tryAgain()}
        </button>
        <button type="button" class={isMissing ? "button main" : "button"} onClick={change}>
          {texts.change()}
        </button>
        <span class="grow" />
        <button
          type="button"
          class="button quiet"
          onClick={() => {
            // Closing alone would leave the problem in the connection, and the failure would
            // reappear at the next opening.
            change();
            close();
          }}
        >
          {texts.cancel()}
        </button>
      </div>
    </>
  );
}

/**
 * The line to type in a terminal: user "ana", host "box" and port 2222 give "ssh -p 2222 ana@box",
 * and a host alone gives "ssh box". Without a port ssh uses its own default or configuration.
 */
function sshCommand({ user, host, port }: { user?: string; host: string; port?: number }): string {
  return ["ssh", ...(port ? ["-p", port] : []), user ? `${user}@${host}` : host].join(" ");
}
