import type { DesktopAuthSession } from "../../host/account/desktop-auth-session.ts";
import { captureDesktopPullRequestCreateRequested } from "../../host/analytics/desktop-analytics.ts";
import { type AnalyticsSink, boundSink } from "../../host/analytics/events.ts";
import {
  type CloudEnvironmentSave,
  readCloudNetworkAccess,
  readVariables,
} from "../../shared/cloud/cloud-environments.ts";
import type { CloudRefusal } from "../../shared/cloud/cloud-requests.ts";
import type { CodingHarnessSession } from "../../shared/cloud/cloud-session.ts";
import { needed, nullable, positiveInteger, recordReader } from "../../shared/cloud/wire-values.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { resumeAndRead } from "./agent-client.ts";
import {
  cloneCloudRepository,
  cloudRepositories,
  createCloudSession,
  dismissCloudRepository,
} from "./cloud-sessions.ts";
import {
  deleteCloudEnvironment,
  listCloudEnvironments,
  runCloudEnvironmentSetup,
  saveCloudEnvironment,
} from "./environments.ts";
import { authorizationUrl, readConnection, refreshRepositories } from "./github-connection.ts";
import { refusalOf } from "./sandbox-error.ts";
import { checkSandboxCredential, readSandboxSession, suspendSandboxSession } from "./sandbox-sessions.ts";
import { createPullRequest } from "./session-repositories.ts";

interface CloudServices {
  auth: Pick<DesktopAuthSession, "checkSession">;
  analytics: AnalyticsSink;
  /** Opens an address in the system's browser. */
  openAddress(url: string): Promise<unknown>;
  sessionsChanged(): void;
}

/** What pages ask of the cloud. A refusal of the service is an answer; only a malformed request fails. */
export function cloudRequests({ auth, analytics, openAddress, sessionsChanged }: CloudServices) {
  return {
    "app/sandbox/check": () => checkSandboxCredential(auth),
    "app/sandbox/create": (params: JsonRecord) => {
      const environmentId =
        params.environmentId === undefined
          ? undefined
          : idFrom(params.environmentId, "Invalid environment id.");
      const model = str(params.model).trim();
      return answered(async () => {
        const created = await createCloudSession({
          ...(environmentId !== undefined && { environmentId }),
          ...(model && { model }),
        });
        sessionsChanged();
        return created;
      });
    },
    "app/sandbox/setup": (params: JsonRecord) => {
      const sessionId = sessionFrom(params);
      return answered(() => runCloudEnvironmentSetup(sessionId));
    },
    "app/sandbox/lifecycle": (params: JsonRecord) => lifecycle(sessionFrom(params), readSandboxSession),
    "app/sandbox/suspend": (params: JsonRecord) => lifecycle(sessionFrom(params), suspendSandboxSession),
    "app/sandbox/resume": (params: JsonRecord) => lifecycle(sessionFrom(params), resumeAndRead),
    "app/sandbox/repositories": (params: JsonRecord) => cloudRepositories(sessionFrom(params)),
    "app/sandbox/clone": (params: JsonRecord) => {
      const clone = asRecord(params.clone);
      const malformed = "Invalid clone parameters.";
      const sessionId = sessionFrom(params, malformed);
      const repositoryId = idFrom(clone?.repositoryId, malformed);
      return cloneCloudRepository(sessionId, { repositoryId, ref: asString(clone?.ref) });
    },
    "app/sandbox/repository/dismiss": (params: JsonRecord) => {
      const malformed = "Invalid repository dismissal parameters.";
      return dismissCloudRepository(sessionFrom(params, malformed), idFrom(params.repositoryId, malformed));
    },
    "app/sandbox/createPullRequest": (params: JsonRecord) => {
      const malformed = "Missing session or repository.";
      const sessionId = sessionFrom(params, malformed);
      const repositoryId = idFrom(params.repositoryId, malformed);
      captureDesktopPullRequestCreateRequested(boundSink(analytics), "ready");
      return answered(async () => ({ url: await createPullRequest(sessionId, repositoryId) }));
    },
    "app/sandbox/github": ({ refresh, verify }: JsonRecord) =>
      answered(async () => {
        const refused = refresh === true && (await refreshRepositories().then(() => undefined, refusalOf));
        const connection = await readConnection(verify === true);
        return { ...(connection && { connection }), ...(refused && { refreshError: refused.error }) };
      }),
    "app/sandbox/github/connect": async () => {
      try {
        const url = await authorizationUrl();
        if (!URL.canParse(url) || new URL(url).protocol !== "https:") return { ok: false };
        await openAddress(url);
        return { ok: true };
      } catch (error) {
        return refusalOf(error);
      }
    },
    "app/environments/list": () => answered(listCloudEnvironments),
    "app/environments/save": (params: JsonRecord) => {
      const save = readEnvironmentSave(params.save);
      if (!save) throw new Error("Invalid environment parameters.");
      return answered(async () => ({ environment: await saveCloudEnvironment(save) }));
    },
    "app/environments/delete": ({ environmentId }: JsonRecord) => {
      const id = idFrom(environmentId, "Invalid environment id.");
      return answered(async () => {
        await deleteCloudEnvironment(id);
        return {};
      });
    },
  } satisfies Requests;
}

async function answered<Answer extends object>(
  ask: () => Promise<Answer>,
): Promise<({ ok: true } & Answer) | CloudRefusal> {
  try {
    return { ok: true, ...(await ask()) };
  } catch (error) {
    return refusalOf(error);
  }
}

const lifecycle = (sessionId: string, ask: (sessionId: string) => Promise<CodingHarnessSession>) =>
  answered(async () => ({ lifecycle: (await ask(sessionId)).lifecycle }));

function sessionFrom(
  { sessionId }: JsonRecord,
  malformed = "Missing required parameter: sessionId.",
): string {
  const id = asString(sessionId);
  if (id) return id;
  throw new Error(malformed);
}

function idFrom(value: unknown, malformed: string): number {
  const id = positiveInteger(value);
  if (id !== null && Number.isSafeInteger(id)) return id;
  throw new Error(malformed);
}

const readEnvironmentSave = recordReader((save): CloudEnvironmentSave => {
  const variables = asRecord(save.environmentVariables);
  return {
    environmentId: nullable(save.environmentId, positiveInteger),
    name: needed(asString(str(save.name).trim())),
    environmentVariables: variables ? needed(readVariables(variables)) : {},
    setupScript: nullable(save.setupScript, asString),
    repositories: (asArray(save.repositories) ?? []).map((entry) => needed(repositoryFrom(entry))),
    ...(save.networkAccess !== undefined && {
      networkAccess: needed(readCloudNetworkAccess(save.networkAccess)),
    }),
  };
});

const repositoryFrom = recordReader((record) => ({
  repositoryId: needed(positiveInteger(record.repositoryId)),
  ref: nullable(record.ref, asString),
}));
