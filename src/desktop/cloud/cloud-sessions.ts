/*
 * Joins the sandbox service to the local session list and to the answers about a session's
 * repositories. Creating a session makes the remote computer first, then claims a list entry under
 * the id that came back. The repository functions turn failures of the service into answers with
 * `ok: false`. After a clone or a dismissal, `cloudRepositories` reads the list anew, so even a
 * refusal can carry it.
 */
import { claimRegistryEntry, getEntry } from "../../host/sessions/registry-store.ts";
import { writeFailure } from "../../host/state/state-directory.ts";
import type { CloudEnvironmentRepository } from "../../shared/cloud/cloud-environments.ts";
import type {
  CloudCloneAnswer,
  CloudDismissAnswer,
  CloudManifestAnswer,
} from "../../shared/cloud/cloud-requests.ts";
import { t } from "../../shared/language/ui-language.ts";
import { CLOUD_FOLDER } from "../../shared/places/place.ts";
import { sessionTitle } from "../../shared/prompts/prompt-text.ts";
import { refusalOf } from "./sandbox-error.ts";
import {
  createSandboxSession,
  readSandboxSession,
  type SessionWish,
  suspendSandboxSession,
} from "./sandbox-sessions.ts";
import { cloneRepository, dismissRepository, readManifest } from "./session-repositories.ts";

/** A new computer in the cloud, with its session in the list under the same id. Fails when that can't be listed. */
export async function createCloudSession(wish: SessionWish = {}) {
  const { sessionId, repositoryManifestVersion } = await createSandboxSession(wish);
  const now = Date.now();
  // A session that is already in the list keeps its entry.
  const isNew = claimRegistryEntry(sessionId, {
    cwd: CLOUD_FOLDER,
    title: sessionTitle(""),
    createdAt: now,
    updatedAt: now,
    harness: "vorq-cloud",
    ...(wish.model && { model: wish.model }),
  });
  // A claim that made no entry has two meanings. An entry with this harness is the same session,
  // already listed, and is kept; no entry, or one of another harness, means that the new id can't
  // be found from the list.
  if (!isNew && getEntry(sessionId)?.harness !== "vorq-cloud") {
    // Nobody could find its computer again.
    void suspendSandboxSession(sessionId).catch(() => undefined);
    throw writeFailure(
      t("Não foi possível salvar a sessão na nuvem.", "The cloud session could not be saved."),
    );
  }
  return { sessionId, repositoryManifestVersion };
}

export async function cloudRepositories(sessionId: string): Promise<CloudManifestAnswer> {
  // Stays outside the `try` so that a failure can tell how far the reading got: version 0 when the
  // session could not be read, the version just read when the manifest failed.
  let state: { repositoryManifestVersion: number; environmentSetupStatus?: string } = {
    repositoryManifestVersion: 0,
  };
  try {
    const { repositoryManifestVersion, environmentSetupStatus } = await readSandboxSession(sessionId);
    state = { repositoryManifestVersion, ...(environmentSetupStatus && { environmentSetupStatus }) };
    return { ok: true, ...state, manifest: await readManifest(sessionId, repositoryManifestVersion) };
  } catch (error) {
    return { ok: false, error: refusalOf(error).error, ...state };
  }
}

/** Clones one repository. Whether that worked or not, the page gets the present list of repositories. */
export async function cloneCloudRepository(
  sessionId: string,
  clone: CloudEnvironmentRepository,
): Promise<CloudCloneAnswer> {
  const outcome = await cloneRepository(sessionId, clone).then(
    (repository) => ({ ok: true as const, repository }),
    refusalOf,
  );
  const read = await cloudRepositories(sessionId);
  // The clone alone decides `ok`; a failed reading just leaves `manifest` out.
  return { ...outcome, ...(read.ok && { manifest: read.manifest }) };
}

export async function dismissCloudRepository(
  sessionId: string,
  repositoryId: number,
): Promise<CloudDismissAnswer> {
  const refused = await dismissRepository(sessionId, repositoryId).then(() => undefined, refusalOf);
  const read = await cloudRepositories(sessionId);
  if (refused) return { ...refused, ...(read.ok && { manifest: read.manifest }) };
  // Here, unlike after a clone, a failed reading turns a dismissal that worked into `ok: false`.
  return read.ok ? { ok: true, manifest: read.manifest } : { ok: false, error: read.error };
}
