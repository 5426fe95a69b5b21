/*
 * Joins everything the desktop offers for folders on other hosts into one subsystem. A single
 * `RemoteWorkspaces` holds the connections, and the request handlers, the session runner, the
 * router and the terminals all work on it, so a folder attached by a request is at once available
 * to the others. Input from the pages is checked here before it reaches the workspaces. Disposing
 * the subsystem ends the shared workspaces, and with them what the other parts rely on.
 */
import { randomBytes } from "node:crypto";
import { homedir } from "node:os";
import { join } from "node:path";
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import type { RemoteToolSelection } from "../../shared/remote/remote-workspace.ts";
import {
  isRemoteCwd,
  parseRemoteRoot,
  parseRemoteTarget,
  remoteWorkspaceId,
} from "../../shared/sessions/remote-target.ts";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { generateCommitMessage, type SelectedPatch } from "../completions/commit-message.ts";
import type { Desktop } from "../desktop.ts";
import type { RemoteTerminals } from "../terminal/remote-terminal.ts";
import { remoteClientEnvironment } from "./connection/client-process.ts";
import { connectRemote } from "./connection/connect.ts";
import { resolveTarget } from "./connection/remote-backend.ts";
import { buildRemoteTerminalCommand } from "./connection/terminal-command.ts";
import { RemoteRunner } from "./sessions/remote-runner.ts";
import { listRemoteProvisionCandidates } from "./tools/provisioning.ts";
import { remoteRouting } from "./workspaces/routing.ts";
import { RemoteWorkspaces } from "./workspaces/workspaces.ts";

/** Folders on other hosts: their sessions, their requests and their terminals. */
export function remote({ shell, tell }: Pick<Desktop, "shell" | "tell">) {
  const source = {
    runtime: join(shell.folders.program, "remote/server.cjs"),
    pins: process.env.VORQ_REMOTE_PINS ?? join(shell.folders.program, "remote/pins.json"),
  };
  const workspaces = new RemoteWorkspaces({
    connect: (workspace, options) => connectRemote(workspace, { ...options, source }),
    resolve: resolveTarget,
  });
  // The message names no workspace, so a page has to ask for the list again to learn what changed.
  workspaces.subscribeStatus(() => tell({ kind: "remote-changed" }));
  const stopPower = shell.onPower((event) => {
    // Connections can die unnoticed while the machine sleeps, so they are checked on waking.
    if (event === "resume") workspaces.checkConnections();
  });
  const route = remoteRouting(workspaces);
  return {
    requests: workspaceRequests(workspaces),
    runner: {
      id: "vorq-remote",
      create: (sink) => new RemoteRunner(sink, { workspaces }),
      isAtWork: () => workspaces.working().length > 0,
      takes: isRemoteCwd,
    },
    async take(method, params) {
      // Only commit messages for remote folders are handled here. The same method with a local
      // folder goes to the router like everything else.
      if (method !== "app/git/generateMessage" || !isRemoteCwd(params.dir)) return route(method, params);
      // The host has the changes, this machine the model.
      const preview = (await route("app/git/preview", params)) as SelectedPatch;
      return { message: await generateCommitMessage(preview, asString(params.model) ?? undefined) };
    },
    dispose() {
      // Stopped first, so that a wake-up cannot reach workspaces that are already disposed.
      stopPower();
      workspaces.dispose();
    },
    shells: remoteShells(workspaces),
  } satisfies Subsystem & { shells: RemoteTerminals };
}

function workspaceRequests(workspaces: RemoteWorkspaces): Requests {
  // Called after the action, so the answer shows the state that resulted. An unknown id gives an
  // empty object instead of an error.
  const recordOf = (id: string) => {
    const workspace = workspaces.get(id);
    return workspace ? { workspace } : {};
  };
  return {
    "app/remote/list": () => ({ workspaces: workspaces.list() }),
    "app/remote/provisioning": () => listRemoteProvisionCandidates(),
    "app/remote/attach": async (params) => {
      // The caller chooses this id. Attaching answers only when it is done, so the id is what
      // `app/remote/cancel` can name in the meantime.
      const requestId = identifier(params.requestId);
      const target = parseRemoteTarget(params.target);
      const root = parseRemoteRoot(params.root);
      // A missing key means that nothing is to be provisioned, while a key with a malformed value,
      // such as null, is refused.
      const provisioning = "provisioning" in params ? toolSelection(params.provisioning) : undefined;
      const request = { requestId, target, root, ...(provisioning && { provisioning }) };
      return { workspace: await workspaces.attach(request) };
    },
    "app/remote/cancel": (params) => {
      workspaces.cancelAttach(identifier(params.requestId));
      return {};
    },
    "app/remote/forget": async (params) => {
      await workspaces.forget(identifier(params.id));
      return {};
    },
    "app/remote/disconnect": (params) => {
      const id = identifier(params.id);
      workspaces.disconnect(id);
      return recordOf(id);
    },
    "app/remote/reconnect": async (params) => {
      const id = identifier(params.id);
      await workspaces.reconnect(id);
      return recordOf(id);
    },
  };
}

/** Shells in connected folders. */
function remoteShells(workspaces: RemoteWorkspaces): RemoteTerminals {
  return {
    async open(cwd) {
      const id = remoteWorkspaceId(cwd);
      // Right after a start, the window asks for its terminal before the host is connected.
      if (id && workspaces.isHeld(id)) await workspaces.connection(id).catch(() => undefined);
      // Read only after the wait, since connecting may have changed the record.
      const workspace = id ? workspaces.get(id) : undefined;
      if (workspace?.status !== "connected" || workspace.serverId === undefined) {
        throw new Error("Reconnect the remote workspace before opening a terminal.");
      }
      const { target, root, label } = workspace;
      const { terminalGuard, stopTerminal } = await workspaces.connection(workspace.id);
      // Only in a container does a shell outlive the client that shows it.
      const token = target.kind === "docker" ? randomBytes(32).toString("hex") : undefined;
      const { command, args } = buildRemoteTerminalCommand(target, root, token, terminalGuard);
      const environment = { ...remoteClientEnvironment(target.kind), TERM: "xterm-256color" };
      // The program started here is the local client, so it runs in this machine's home. The
      // remote folder reaches it through the arguments built from `root`.
      return {
        ...{ program: command, words: args, folder: homedir(), environment },
        remote: { workspaceId: workspace.id, label, root },
        ...(token !== undefined && { cleanUp: () => stopTerminal(token) }),
      };
    },
    // Every status other than "connected" counts, including those on the way to a connection, so a
    // listener may be called several times for the same workspace.
    onDisconnect: (listener) =>
      workspaces.subscribeStatus(({ id, status }) => {
        if (status !== "connected") listener(id);
      }),
  };
}

/**
 * Accepts 1 to 128 letters, digits, underscores or hyphens: "req-1" passes, while "a/b" and an
 * empty id throw.
 */
function identifier(value: unknown): string {
  const id = str(value);
  if (/^[\w-]{1,128}$/.test(id)) return id;
  throw new Error(t("Identificador de conexão inválido.", "Invalid connection identifier."));
}

/**
 * Builds a new object from the known fields, so extra keys in the request are dropped. All four
 * lists must be present, though they may be empty.
 */
function toolSelection(value: unknown): RemoteToolSelection {
  const selection = asRecord(value);
  const ids = (kind: keyof JsonRecord): string[] => {
    const list = asArray(selection?.[kind]);
    const isId = (id: unknown) => typeof id === "string" && /^[^\u0000-\u001f]{1,4096}$/.test(id);
    // The limit of 100 applies before duplicates are removed, so 101 copies of one id are refused,
    // while ["a", "a"] becomes ["a"]. Ids with control characters, such as a line break, are
    // refused too.
    if (!list || list.length > 100 || !list.every(isId)) throw invalidSelection();
    return [...new Set(list as string[])];
  };
  // There is no default for credentials: a missing value or the string "true" is refused, so the
  // choice is always explicit.
  if (typeof selection?.includeCredentials !== "boolean") throw invalidSelection();
  return {
    ...{ skills: ids("skills"), plugins: ids("plugins"), mcpServers: ids("mcpServers") },
    ...{ providers: ids("providers"), includeCredentials: selection.includeCredentials },
  };
}

/**
 * A function, so that each refusal gets its own error with a stack that leads to the failed check.
 */
const invalidSelection = () => new Error("Invalid remote provisioning selection.");
