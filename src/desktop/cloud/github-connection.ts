import {
  readGitHubConnection,
  readRepositories,
  type SandboxGitHubConnection,
  type SandboxGitHubRepository,
} from "../../shared/cloud/cloud-repositories.ts";
import { asRecord, asString } from "../../shared/text/json-values.ts";
import { askSandbox, readable } from "./sandbox-client.ts";
import { SandboxError } from "./sandbox-error.ts";

/** The GitHub account that the service may read for this person; null when there is none yet. */
export async function readConnection(verify: boolean): Promise<SandboxGitHubConnection | null> {
  try {
    const answer = await askSandbox(`/github/oauth/connections${verify ? "?verify=true" : ""}`);
    return readGitHubConnection(asRecord(answer)?.connection);
  } catch (error) {
    if (error instanceof SandboxError && error.status === 404) return null;
    throw error;
  }
}

/** Has the service ask GitHub which repositories there are now. */
export async function refreshRepositories(): Promise<SandboxGitHubRepository[]> {
  const answer = await askSandbox("/github/repositories/refresh", { method: "POST", body: {} });
  return readRepositories(asRecord(answer)?.repositories);
}

/** The page on which the person connects the account. */
export async function authorizationUrl(): Promise<string> {
  const answer = await askSandbox("/github/oauth/intents", { method: "POST", body: {} });
  return readable(asString(asRecord(answer)?.authorize_url));
}
