import { INTERACTION_LIMITS } from "../interactions/interaction-requests.ts";
import { asRecord, type JsonRecord } from "../text/json-values.ts";
import { boundedSessionId } from "../text/session-text.ts";

/** How to reach a remote host. */
export type RemoteTarget =
  | { kind: "ssh"; host: string; user?: string; identityFile?: string; port?: number }
  | { kind: "wsl"; distribution: string }
  /** `name`: how the person calls the container, once it is known by its identity. */
  | { kind: "docker"; container: string; context?: string; name?: string };

/** The place of a remote session. */
export interface RemoteSessionLink {
  workspaceId: string;
  sessionId: string;
  target: RemoteTarget;
  root: string;
  serverId?: string;
}

export const REMOTE_PROTOCOL_VERSION = 1;
/** The beginning of the text that stands for a remote workspace in place of a local folder. */
const REMOTE_CWD_PREFIX = "vorq-remote://";
export const REMOTE_MAX_FRAME_BYTES = 16 * 1024 * 1024;

const WORKSPACE_ID = /^[0-9a-f]{32,64}$/;

/** Whether the folder is a remote one; its workspace id may still be invalid. */
export function isRemoteCwd(cwd: unknown): cwd is string {
  return typeof cwd === "string" && cwd.startsWith(REMOTE_CWD_PREFIX);
}

export function remoteWorkspaceId(cwd: unknown): string | null {
  if (!isRemoteCwd(cwd)) return null;
  const id = cwd.slice(REMOTE_CWD_PREFIX.length);
  return WORKSPACE_ID.test(id) ? id : null;
}

export function remoteCwd(id: string): string {
  if (!WORKSPACE_ID.test(id)) throw new Error("Invalid remote workspace identity.");
  return REMOTE_CWD_PREFIX + id;
}

/** Checks a target. No field may begin with "-", so none can pass for an option of the program that connects. */
export function parseRemoteTarget(value: unknown): RemoteTarget {
  const record = asRecord(value);
  if (!record) throw new Error("Invalid remote target.");
  if (record.kind === "ssh") return parseSshTarget(record);
  if (record.kind === "wsl") {
    const distribution = boundedText(record.distribution, 128);
    if (!distribution || distribution.startsWith("-")) throw new Error("Invalid WSL distribution.");
    return { kind: "wsl", distribution };
  }
  if (record.kind === "docker") return parseDockerTarget(record);
  throw new Error("Unsupported remote target.");
}

export function parseRemoteRoot(value: unknown): string {
  const root = boundedText(value, 4096);
  if (!root || !/^(?:\/|~\/|~$)/.test(root)) {
    throw new Error("Choose an absolute remote folder or a path under ~/.");
  }
  return root;
}

/** The checked remote link of the session in `cwd`, or undefined. */
export function parseRemoteSession(value: unknown, cwd: unknown): RemoteSessionLink | undefined {
  const record = asRecord(value);
  const workspaceId = remoteWorkspaceId(cwd);
  const sessionId = boundedSessionId(record?.sessionId, INTERACTION_LIMITS.identityBytes);
  if (!record || !workspaceId || record.workspaceId !== workspaceId || !sessionId) return undefined;
  try {
    const target = parseRemoteTarget(record.target);
    const root = parseRemoteRoot(record.root);
    const serverId = boundedSessionId(record.serverId, INTERACTION_LIMITS.identityBytes);
    return { workspaceId, sessionId, target, root, ...(serverId ? { serverId } : {}) };
  } catch {
    return undefined;
  }
}

function parseSshTarget(record: JsonRecord): RemoteTarget {
  const host = boundedText(record.host, 256);
  const user = optionalText(record.user, 128);
  const identityFile = optionalText(record.identityFile, 4096);
  const { port } = record;
  const valid =
    host !== null &&
    /^[A-Za-z0-9_[\]][A-Za-z0-9_.:[\]-]*$/.test(host) &&
    user !== null &&
    (user === undefined || /^[A-Za-z0-9_][A-Za-z0-9_.-]*$/.test(user)) &&
    identityFile !== null &&
    (port === undefined || isPort(port));
  if (!valid) throw new Error("Invalid SSH host, user, key reference, or port.");
  return {
    kind: "ssh",
    host,
    ...(user === undefined ? {} : { user }),
    ...(identityFile === undefined ? {} : { identityFile }),
    ...(port === undefined ? {} : { port }),
  };
}

function parseDockerTarget(record: JsonRecord): RemoteTarget {
  const container = boundedText(record.container, 256);
  const [context, name] = [record.context, record.name].map((text) => optionalText(text, 256));
  const isName = (text?: string | null) =>
    text !== null && /^(?:[A-Za-z0-9][A-Za-z0-9_.-]*)?$/.test(text ?? "");
  if (!container || ![container, context, name].every(isName)) {
    throw new Error("Invalid Docker container or context.");
  }
  return { kind: "docker", container, ...(context && { context }), ...(name && { name }) };
}

/** A non-empty text without control characters, or null. */
function boundedText(value: unknown, maximum: number): string | null {
  if (typeof value !== "string" || value === "" || value.length > maximum) return null;
  return /[\u0000-\u001f\u007f]/.test(value) ? null : value;
}

/** Like `boundedText`, but undefined for a missing or empty field. */
function optionalText(value: unknown, maximum: number): string | null | undefined {
  return value === undefined || value === "" ? undefined : boundedText(value, maximum);
}

const isPort = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 65_535;
