import { readFile } from "node:fs/promises";
import {
  runtimeWorkspaceKey,
  socketDirectory,
  socketName,
} from "../../../host/remote/protocol/daemon-address.ts";
import { type RemoteIdentity, STILL_WORKING } from "../../../host/remote/protocol/frames.ts";
import { getLanguage } from "../../../shared/language/ui-language.ts";
import { CONNECTING_STEPS } from "../../../shared/remote/connecting-steps.ts";
import type { RemoteWorkspace } from "../../../shared/remote/remote-workspace.ts";
import {
  parseRemoteRoot,
  REMOTE_PROTOCOL_VERSION,
  type RemoteTarget,
  remoteCwd,
} from "../../../shared/sessions/remote-target.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import {
  deployRemoteRuntime,
  type RemoteDeployment,
  type RuntimeSource,
  runtimeFile,
  sha256,
} from "../installation/deploy.ts";
import { remoteCancelled } from "./client-process.ts";
import { createRemoteBackend, type RemoteBackend } from "./remote-backend.ts";
import { quotePosix } from "./target-command.ts";
import { type RemoteTerminalGuard, stopTerminalCommand, validateTerminalToken } from "./terminal-command.ts";
import { createRemoteTransport, type RemoteTransport, SSH_FAILED } from "./transport.ts";

/** A live connection to the daemon of one remote folder. */
export interface RemoteConnection extends RemoteTransport {
  readonly identity: RemoteIdentity;
  readonly target: RemoteTarget;
  readonly deployment: RemoteDeployment;
  readonly terminalGuard: RemoteTerminalGuard;
  /** Ends there what a terminal in a container leaves running. */
  stopTerminal(token: string): Promise<void>;
}

export type ConnectedWorkspace = Pick<RemoteWorkspace, "id" | "target" | "root" | "serverId"> & {
  /** What the host ran when it was reached last. */
  deployment?: RemoteDeployment;
};

interface ConnectOptions {
  source: RuntimeSource;
  signal: AbortSignal;
  onProgress(text: string): void;
}

const TERMINAL_STOP_TIMEOUT_MS = 5000;

/** Reaches a folder on another host, and installs there what is missing. */
export async function connectRemote(
  workspace: ConnectedWorkspace,
  { source, signal, onProgress }: ConnectOptions,
): Promise<RemoteConnection> {
  if (signal.aborted) throw remoteCancelled();
  // Both throw when no workspace can have this id or folder.
  remoteCwd(workspace.id);
  parseRemoteRoot(workspace.root);
  onProgress(CONNECTING_STEPS.reach());
  try {
    const backend = await createRemoteBackend(workspace.target, signal);
    const running = await joinRunning(backend, workspace, source, signal);
    if (running) return running;
    const environment = await backend.detect(signal);
    const deployment = await deployRemoteRuntime(backend, environment, { source, onProgress, signal });
    if (signal.aborted) throw remoteCancelled();
    onProgress(CONNECTING_STEPS.start());
    const join = (by: RemoteDeployment) =>
      shakeHands(backend, workspace, by, connectArguments(workspace, by), signal);
    return await join(deployment).catch((error) => {
      const { deployment: earlier } = workspace;
      // An agent there may wait for this person, who can answer or stop it only through the program that runs it.
      if (earlier && errorMessage(error).includes(STILL_WORKING)) return join(earlier);
      throw error;
    });
  } catch (error) {
    throw signal.aborted ? remoteCancelled() : error;
  }
}

/**
 * Joins a daemon that is already running, with one client; a look at the host and at its installation would take two
 * more. Answers nothing when there is no such daemon.
 */
async function joinRunning(
  backend: RemoteBackend,
  workspace: ConnectedWorkspace,
  { runtime }: RuntimeSource,
  signal: AbortSignal,
): Promise<RemoteConnection | undefined> {
  const { id, root, deployment, serverId } = workspace;
  if (!deployment || !serverId || sha256(await readFile(runtime)) !== deployment.runtimeHash)
    return undefined;
  const socket = socketName(runtimeWorkspaceKey(deployment.store, root, id));
  const isRunning = `[ -S ${socketDirectory('"$(id -u)"')}/${quotePosix(socket)} ]`;
  const argv = ["sh", "-c", `${isRunning} && exec "$@"`, "sh", ...connectArguments(workspace, deployment)];
  let exitCode: () => number | null = () => null;
  const watched: RemoteBackend = {
    ...backend,
    spawn(words) {
      const child = backend.spawn(words);
      exitCode = () => child.exitCode;
      return child;
    },
  };
  try {
    return await shakeHands(watched, workspace, deployment, argv, signal);
  } catch (error) {
    // The ssh client itself failed: the host can't be reached, and another try would only take as long.
    if (signal.aborted || exitCode() === SSH_FAILED) throw error;
    return undefined;
  }
}

const connectArguments = ({ id, root }: ConnectedWorkspace, deployment: RemoteDeployment) => [
  ...["env", `VORQ_OMP_BIN=${deployment.directory}/omp`, deployment.node, runtimeFile(deployment)],
  ...["--connect", "--root", root, "--workspace", id, "--store", deployment.store],
];

/** Starts the program and believes it only when it proves to be the one that was asked for. */
async function shakeHands(
  backend: RemoteBackend,
  workspace: ConnectedWorkspace,
  deployment: RemoteDeployment,
  argv: readonly string[],
  signal: AbortSignal,
): Promise<RemoteConnection> {
  // A greeting of the host's shell may end without a line feed, and would swallow the first answer.
  const transport = createRemoteTransport(backend.spawn(["sh", "-c", 'echo; exec "$@"', "sh", ...argv]));
  signal.addEventListener("abort", transport.close, { once: true });
  try {
    const hello = {
      protocolVersion: REMOTE_PROTOCOL_VERSION,
      workspaceId: workspace.id,
      // The host words its refusals for this person.
      language: getLanguage(),
    };
    const answer = await transport.request("remote/hello", hello, signal);
    const identity = checkIdentity(answer, workspace, deployment.runtimeHash);
    if (signal.aborted) throw remoteCancelled();
    let { language } = hello;
    return {
      ...transport,
      request(method, params, signal) {
        // The person may have chosen another language since.
        if (language !== getLanguage()) {
          language = getLanguage();
          transport.request("remote/hello", { language }).catch(() => undefined);
        }
        return transport.request(method, params, signal);
      },
      identity,
      target: backend.target,
      deployment,
      terminalGuard: {
        node: deployment.node,
        identityFile: `${deployment.store}/remote/server.json`,
        serverId: identity.serverId,
      },
      async stopTerminal(token) {
        validateTerminalToken(token);
        if (backend.target.kind !== "docker") return;
        await backend.exec(stopTerminalCommand(deployment.node, token), {
          timeoutMs: TERMINAL_STOP_TIMEOUT_MS,
        });
      },
    };
  } catch (error) {
    transport.close();
    throw error;
  } finally {
    signal.removeEventListener("abort", transport.close);
  }
}

function checkIdentity(answer: unknown, workspace: ConnectedWorkspace, runtimeHash: string): RemoteIdentity {
  const identity = asRecord(answer);
  if (identity?.protocolVersion !== REMOTE_PROTOCOL_VERSION || identity.runtimeBuild !== runtimeHash) {
    throw new Error("The remote runtime version does not match this desktop build");
  }
  const { workspaceId, serverId, root, runtimeVersion, capabilities } = identity;
  const isSound =
    workspaceId === workspace.id &&
    // It is stored with each of the host's sessions.
    /^.{1,256}$/s.test(str(serverId)) &&
    asString(root)?.startsWith("/") &&
    typeof runtimeVersion === "string" &&
    asArray(capabilities)?.every((capability) => typeof capability === "string");
  if (!isSound) throw new Error("The remote runtime returned an invalid workspace identity");
  parseRemoteRoot(root);
  const isOther = serverId !== workspace.serverId || root !== workspace.root;
  if (workspace.serverId !== undefined && isOther) {
    throw new Error("The remote workspace identity changed. Attach it as a new workspace to continue");
  }
  return answer as RemoteIdentity;
}
