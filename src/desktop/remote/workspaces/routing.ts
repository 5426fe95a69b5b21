/*
 * Decides for a page request whether it concerns a remote folder, and if so sends it over that
 * workspace's connection with the folder's real path put in. The checks run from cheap to strict:
 * treatment, named folders, a single workspace, its connection, permission, and finally no mix
 * with local folders. An undefined answer tells the caller to carry the request out here, so the
 * remote path must not return it.
 */
import { t } from "../../../shared/language/ui-language.ts";
import {
  APP_METHODS,
  METHODS,
  type PageMethod,
  type RemoteTreatment,
} from "../../../shared/protocol/method-tables.ts";
import { isRemoteCwd, remoteWorkspaceId } from "../../../shared/sessions/remote-target.ts";
import { asArray, asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { RemoteWorkspaces } from "./workspaces.ts";

const TREATMENTS: Record<PageMethod, RemoteTreatment> = { ...METHODS, ...APP_METHODS };

/** Fields that may hold the folder itself, which the host knows by its real path. */
const FOLDER_FIELDS = ["cwd", "dir", "path", "root"] as const;

/** Has requests about a remote folder carried out there. Answers undefined for all others. */
export function remoteRouting(workspaces: Pick<RemoteWorkspaces, "get" | "connection">) {
  return async (method: PageMethod, params: JsonRecord): Promise<unknown> => {
    const treatment = TREATMENTS[method];
    if (treatment === "local") return undefined;
    const folders = namedFolders(params);
    if (folders.length === 0) return undefined;
    // The set folds several fields of one workspace into one id. An unreadable remote path yields
    // no id and so fails either as the first element or as a second one.
    const [id, ...others] = new Set(folders.map(remoteWorkspaceId));
    if (!id || others.length > 0) {
      throw new Error(
        t(
          "Caminho remoto inválido ou conexões diferentes na mesma solicitação.",
          "Invalid remote path or multiple connections in one request.",
        ),
      );
    }
    const workspace = workspaces.get(id);
    if (workspace?.status !== "connected") {
      throw new Error(
        t("Reconecte a pasta remota antes de continuar.", "Reconnect the remote folder before continuing."),
      );
    }
    // Asked after the connection, so a disconnected folder reports that first, even for a refused
    // method.
    if (treatment === "refused") {
      throw new Error(
        t(
          "Esta ação não está disponível para pastas remotas.",
          "This action is not available for remote folders.",
        ),
      );
    }
    // `path` and `root` are left out because they may be relative, such as "a.txt" beside a remote
    // `cwd`.
    if ([params.cwd, params.dir].some((folder) => folder !== undefined && folder !== workspace.cwd)) {
      throw new Error(
        t("A solicitação mistura pastas locais e remotas.", "The request mixes local and remote folders."),
      );
    }
    // A copy, so that the caller's parameters keep the remote form.
    const there = { ...params };
    for (const field of FOLDER_FIELDS) if (isRemoteCwd(there[field])) there[field] = workspace.root;
    const connection = await workspaces.connection(id);
    // With undefined, the request would be carried out here too.
    return (await connection.request("workspace/request", { method, params: there })) ?? {};
  };
}

/**
 * Local paths are filtered out here, so a request that names nothing remote gives an empty list.
 */
function namedFolders(params: JsonRecord): string[] {
  const file = asRecord(params.file);
  return [
    ...FOLDER_FIELDS.map((field) => params[field]),
    ...(asArray(params.dirs) ?? []),
    file?.path,
    file?.cwd,
  ].filter(isRemoteCwd);
}
