import { randomUUID } from "node:crypto";
import type { DesktopAuthSession } from "../../host/account/desktop-auth-session.ts";
import type { CloudRefusal } from "../../shared/cloud/cloud-requests.ts";
import {
  type CodingHarnessSession,
  readSession,
  readSessionPayload,
} from "../../shared/cloud/cloud-session.ts";
import { asArray, asRecord } from "../../shared/text/json-values.ts";
import { usualModel } from "../completions/chosen-model.ts";
import { askSandbox, readable, sandboxAccess, sessionPath } from "./sandbox-client.ts";
import { refusalOf, SandboxError } from "./sandbox-error.ts";

const SESSION_KIND = "coding_harness";
const SUSPEND_TIMEOUT_MS = 60_000;

/** The account's sessions in the cloud, those of other clients too. */
async function listSandboxSessions(): Promise<CodingHarnessSession[]> {
  const answer = await askSandbox("/sessions");
  const rows = readable(asArray(answer) ?? asArray(asRecord(answer)?.sessions));
  return rows
    .flatMap((row) => readSession(row) ?? [])
    .filter(({ sessionKind }) => sessionKind === SESSION_KIND);
}

/** With what a new session begins. */
export interface SessionWish {
  environmentId?: number;
  /** Absent: the one that the settings name. */
  model?: string;
}

export async function createSandboxSession(wish: SessionWish): Promise<CodingHarnessSession> {
  sandboxAccess();
  const { environmentId, model = usualModel() } = wish;
  if (!model) throw new SandboxError("no-model");
  const body = {
    queue_if_full: true,
    session_id: `coding-harness-${randomUUID()}`,
    session_kind: SESSION_KIND,
    coding_harness_model: model,
    // A service without saved environments does not know the key.
    ...(environmentId !== undefined && { environment_id: environmentId }),
  };
  try {
    return readable(readSessionPayload(asRecord(await askSandbox("/sessions", { method: "POST", body }))));
  } catch (error) {
    // If only the answer was lost, the computer is there, and nobody else would find it.
    return readSandboxSession(body.session_id).catch(() => {
      throw error;
    });
  }
}

/** Reading touches none of the session's clocks. */
export const readSandboxSession = async (sessionId: string): Promise<CodingHarnessSession> =>
  readable(readSessionPayload(asRecord(await askSandbox(sessionPath(sessionId)))));

export async function suspendSandboxSession(sessionId: string): Promise<CodingHarnessSession> {
  const path = sessionPath(sessionId, "/coding-harness/suspend");
  const answer = await askSandbox(path, { method: "POST", timeoutMs: SUSPEND_TIMEOUT_MS });
  return readable(readSessionPayload(asRecord(answer)));
}

type CredentialCheck = { ok: true; kind: "session" | "api-key"; sessions: number } | CloudRefusal;

/** Whether the service takes the credential in force. */
export async function checkSandboxCredential(
  auth: Pick<DesktopAuthSession, "checkSession">,
): Promise<CredentialCheck> {
  let kind: "session" | "api-key" = "api-key";
  try {
    if (sandboxAccess().credential.headers.cookie) kind = "session";
    return { ok: true, kind, sessions: (await listSandboxSessions()).length };
  } catch (error) {
    const isRefused = error instanceof SandboxError && error.code === "unauthorized";
    // Only the account itself can tell whether the session has ended.
    const check = isRefused && kind === "session" ? await auth.checkSession() : undefined;
    return check && !check.ok ? { ok: false, error: check.failure.message } : refusalOf(error);
  }
}
