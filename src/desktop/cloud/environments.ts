/*
 * Lists, saves and deletes the environments of the sandbox service, and runs the setup script of a
 * session's environment. Requests go through `askSandbox`, and where an answer matters, a shared
 * reader checks its shape and `readable` turns an unreadable one into an error. Two refusals are
 * treated apart: a 404 on the list, and a refused network setting on saving.
 */
import {
  CLOUD_ENVIRONMENT_REPOSITORY_LIMIT,
  type CloudEnvironment,
  type CloudEnvironmentList,
  type CloudEnvironmentSave,
  type CloudSetupRunResult,
  readCloudEnvironment,
  readCloudEnvironmentList,
  readCloudSetupRunResult,
} from "../../shared/cloud/cloud-environments.ts";
import { t } from "../../shared/language/ui-language.ts";
import { askSandbox, readable, sessionPath } from "./sandbox-client.ts";
import { SandboxError } from "./sandbox-error.ts";

/**
 * 660,000 ms in place of the client's usual 15,000, since the request stays open until the script
 * has ended.
 */
const SETUP_RUN_TIMEOUT_MS = 11 * 60_000;

export async function listCloudEnvironments(): Promise<CloudEnvironmentList> {
  try {
    return readable(readCloudEnvironmentList(await askSandbox("/environments")));
  } catch (error) {
    // 404: this service has no environments.
    if (!(error instanceof SandboxError) || error.status !== 404) throw error;
    return { maxRepositories: CLOUD_ENVIRONMENT_REPOSITORY_LIMIT, environments: [] };
  }
}

export async function saveCloudEnvironment(save: CloudEnvironmentSave): Promise<CloudEnvironment> {
  const { environmentId, name, environmentVariables, setupScript, repositories, networkAccess } = save;
  // An empty `ref` and a missing `networkAccess` are left out of the body rather than sent as
  // empty values.
  const body = {
    name,
    environment_variables: environmentVariables,
    setup_script: setupScript,
    repositories: repositories.map(({ repositoryId, ref }) => ({
      repository_id: repositoryId,
      ...(ref && { ref }),
    })),
    ...(networkAccess && { network_access: networkAccess }),
  };
  // A null id creates an environment, any other replaces the one with that id. The promise is
  // awaited inside the `try` below, so a refusal of either request is handled there.
  const answer =
    environmentId === null
      ? askSandbox("/environments", { method: "POST", body })
      : askSandbox(`/environments/${environmentId}`, { method: "PUT", body });
  try {
    return readable(readCloudEnvironment(await answer));
  } catch (error) {
    if (!(error instanceof SandboxError) || error.refusalCode !== "network_access_invalid") throw error;
    const { failure } = error;
    // Without a status the error keeps 0, so its message is this sentence alone and not "The
    // server answered 422: …". The service's `failure` goes along for the page.
    throw new SandboxError("refused", { detail: noNetworkSetting(), failure });
  }
}

const noNetworkSetting = () =>
  t(
    "Este servidor ainda não oferece a configuração de acesso à rede. Mantenha “Somente gerenciadores de pacotes” para salvar.",
    "This server doesn’t offer the network access setting yet. Keep “Package managers only” to save.",
  );

export async function deleteCloudEnvironment(environmentId: number): Promise<void> {
  await askSandbox(`/environments/${environmentId}`, { method: "DELETE" });
}

/** Runs the script of the session's environment and waits for its end. */
export async function runCloudEnvironmentSetup(sessionId: string): Promise<CloudSetupRunResult> {
  const path = sessionPath(sessionId, "/environment-setup");
  const answer = await askSandbox(path, { method: "POST", body: {}, timeoutMs: SETUP_RUN_TIMEOUT_MS });
  return readable(readCloudSetupRunResult(answer));
}
