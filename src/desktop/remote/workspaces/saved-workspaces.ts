import { createHash } from "node:crypto";
import { readJsonResult, withJsonFileLock, writeJson } from "../../../host/state/json-file.ts";
import { writeFailure } from "../../../host/state/state-directory.ts";
import { t } from "../../../shared/language/ui-language.ts";
import {
  parseRemoteRoot,
  parseRemoteTarget,
  type RemoteTarget,
  remoteCwd,
} from "../../../shared/sessions/remote-target.ts";
import { asArray, asRecord, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import type { RemoteDeployment } from "../installation/deploy.ts";
import { isSessionOf } from "../sessions/session-ids.ts";

/** A remote folder as it is stored between starts. */
export interface SavedRemoteWorkspace {
  id: string;
  /** Identifies the target and folder as the person entered them, even if the host turned out to be another. */
  key: string;
  target: RemoteTarget;
  root: string;
  serverId?: string;
  /** The program that the host ran when it was last reached. */
  deployment?: RemoteDeployment;
  /** The sessions that were at work there. */
  working?: string[];
}

/** Equal for equal targets and folders. */
export const attachmentKey = (target: RemoteTarget, root: string) =>
  createHash("sha256")
    .update(JSON.stringify({ target: { ...target, name: undefined }, root }))
    .digest("hex")
    .slice(0, 32);

/** The workspaces that can be used; unreadable ones stay in the file. */
export function readSavedWorkspaces(file: string): SavedRemoteWorkspace[] {
  return readList(file)?.flatMap((entry) => parseWorkspace(asRecord(entry)) ?? []) ?? [];
}

/** Replaces the workspaces of this window; those that other windows have attached stay. */
export function writeSavedWorkspaces(
  file: string,
  workspaces: readonly SavedRemoteWorkspace[],
  isOurs: (id: string) => boolean,
): void {
  const isWritten = withJsonFileLock(file, () => {
    const read = readJsonResult(file);
    if (read.status === "corrupt") return false;
    const stored = read.status === "ok" ? (asArray(read.value) ?? []) : [];
    const peers = stored.filter((entry) => {
      const id = asRecord(entry)?.id;
      return typeof id === "string" && !isOurs(id);
    });
    return writeJson(file, [...peers, ...workspaces], read.status === "ok" ? read.version : null);
  });
  if (isWritten) return;
  throw writeFailure(t("Não foi possível salvar as conexões remotas.", "Could not save remote connections."));
}

/** Whether the list can be read as a whole and does not hold the workspace. */
export function isMissingFrom(file: string, id: string): boolean {
  const ids = readList(file)?.map((entry) => asRecord(entry)?.id);
  return ids?.every((other) => typeof other === "string" && other !== id) === true;
}

function readList(file: string): unknown[] | null {
  const read = readJsonResult(file);
  return read.status === "ok" ? asArray(read.value) : null;
}

function parseWorkspace(entry: JsonRecord | null): SavedRemoteWorkspace | undefined {
  const id = str(entry?.id);
  try {
    remoteCwd(id);
    const target = parseRemoteTarget(entry?.target);
    const root = parseRemoteRoot(entry?.root);
    const key = str(entry?.key);
    const serverId = str(entry?.serverId);
    const deployment = parseDeployment(asRecord(entry?.deployment));
    const working = asArray(entry?.working)?.filter(
      (session): session is string => typeof session === "string" && isSessionOf(id, session),
    );
    return {
      ...{ id, target, root },
      key: /^[0-9a-f]{32}$/.test(key) ? key : attachmentKey(target, root),
      ...(serverId !== "" && serverId.length <= 256 && { serverId }),
      ...(deployment && { deployment }),
      ...(working && { working }),
    };
  } catch {
    return undefined;
  }
}

function parseDeployment(value: JsonRecord | null): RemoteDeployment | undefined {
  const { directory, store, node, runtimeHash } = value ?? {};
  const arePaths = [directory, store, node].every((path) => /^\/[^\u0000-\u001f\u007f]*$/.test(str(path)));
  if (!arePaths || !/^[0-9a-f]{64}$/.test(str(runtimeHash))) return undefined;
  return { directory: str(directory), store: str(store), node: str(node), runtimeHash: str(runtimeHash) };
}
