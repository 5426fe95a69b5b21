import { createHash } from "node:crypto";
import { existsSync, realpathSync } from "node:fs";
import { isAbsolute, resolve } from "node:path";
import type { ProjectMemoryAccount, ProjectMemoryScope } from "../../shared/sessions/project-memory.ts";
import { defaultBaseUrl } from "../../shared/settings/protocol-constants.ts";
import { asRecord } from "../../shared/text/json-values.ts";
import { isDirectory } from "../files/is-directory.ts";
import { canonicalPath } from "../files/path-containment.ts";
import { isSilent } from "../files/silent-drives.ts";
import { isPracticeGateway } from "../gateway/url-safety.ts";
import { projectOfCopy } from "../git/project-of-copy.ts";

export type { ProjectMemoryAccount, ProjectMemoryScope };

const MAX_SCOPE_VALUE_LENGTH = 2048;
const MAX_ID_LENGTH = 256;
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]/;

/**
 * Identifies the memory of a folder under an account. It is another one after the folder was moved, or with another
 * account, team or gateway.
 */
export function resolveMemoryScope(folder: unknown, account: unknown): ProjectMemoryScope | undefined {
  const owner = normalizeAccount(account);
  if (!owner || typeof folder !== "string" || !isAbsolute(folder) || !isDirectory(folder)) return undefined;
  try {
    const workspace = realpathSync.native(folder);
    return { ...owner, id: scopeId(workspace, owner), workspace };
  } catch {
    return undefined;
  }
}

/**
 * The scope whose preferences apply in this one: for a working copy that of the project it was made from. Its data
 * still belongs to its own scope, which is known even when the copy is gone.
 */
export function preferencesScope(scope: ProjectMemoryScope): ProjectMemoryScope {
  return resolveMemoryScope(projectOfCopy(scope.workspace), scope) ?? scope;
}

/** The id of the memory to which work in a folder belongs, even if the folder is gone or its drive doesn't answer. */
export function memoryOwner(folder: string, account: unknown): string | undefined {
  const scope = resolveMemoryScope(folder, account);
  const isThere = scope || (!isSilent(folder) && existsSync(folder));
  const owner = isThere ? undefined : normalizeAccount(account);
  return owner ? scopeId(canonicalPath(folder), owner) : scope?.id;
}

/**
 * All ids under which work in a folder may be known: when a project is moved and a link is left in its place, its
 * sessions still have the id from before.
 */
export function memoryOwners(folder: string, account: unknown): (string | undefined)[] {
  const owner = normalizeAccount(account);
  return [memoryOwner(folder, account), owner && scopeId(resolve(folder), owner)];
}

/** The account in its one stored form, or undefined when any part is invalid. */
export function normalizeAccount(account: unknown): ProjectMemoryAccount | undefined {
  const { endpoint, userId, organizationId, teamId } = asRecord(account) ?? {};
  const base = normalizeEndpoint(endpoint);
  if (!base || !isStableId(userId)) return undefined;
  const normalized: ProjectMemoryAccount = { endpoint: base, userId };
  if (organizationId !== undefined) {
    if (!isStableId(organizationId)) return undefined;
    normalized.organizationId = organizationId;
  }
  if (teamId !== undefined) {
    if (!isStableId(teamId)) return undefined;
    normalized.teamId = teamId;
  }
  return normalized;
}

/** Whether a stored scope is consistent; its folder need not exist. */
export function validScope(value: unknown): value is ProjectMemoryScope {
  const scope = asRecord(value);
  const account = normalizeAccount(scope);
  if (!scope || !account || account.endpoint !== scope.endpoint) return false;
  const { workspace } = scope;
  return typeof workspace === "string" && isAbsolute(workspace) && scope.id === scopeId(workspace, account);
}

export function scopeId(workspace: string, account: ProjectMemoryAccount): string {
  return digest([1, workspace, ...ownership(account)]);
}

export function defaultsId(account: ProjectMemoryAccount): string {
  return digest([1, ...ownership(account)]);
}

const ownership = ({ endpoint, userId, organizationId, teamId }: ProjectMemoryAccount) => [
  endpoint,
  userId,
  organizationId ?? null,
  teamId ?? null,
];

const digest = (parts: unknown[]) => createHash("sha256").update(JSON.stringify(parts)).digest("hex");

function normalizeEndpoint(endpoint: unknown): string | undefined {
  if (typeof endpoint !== "string" || endpoint.length > MAX_SCOPE_VALUE_LENGTH) return undefined;
  if (CONTROL_CHARACTERS.test(endpoint) || !URL.canParse(endpoint)) return undefined;
  const url = new URL(endpoint);
  const isPractice = isPracticeGateway(endpoint) && url.pathname === new URL(defaultBaseUrl()).pathname;
  if (isPractice) url.port = "";
  const { protocol, username, password, href } = url;
  if ((protocol !== "http:" && protocol !== "https:") || username || password) return undefined;
  return /[?#]/.test(href) ? undefined : href.replace(/\/+$/, "");
}

function isStableId(value: unknown): value is string {
  if (typeof value !== "string" || value === "" || value.length > MAX_ID_LENGTH) return false;
  return value === value.trim() && !CONTROL_CHARACTERS.test(value);
}
