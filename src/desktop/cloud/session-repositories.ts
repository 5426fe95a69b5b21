/*
 * Reads, adds and removes the repositories of a cloud session, and turns a repository's changes
 * into a pull request. Cloning, dismissal and pull requests first go through awakeSession, which
 * checks that the session supports repositories and resumes it if it is stopped. Cloning then
 * polls until the session can take a repository. The clone, dismissal and push requests carry the
 * assignment generation read from the session; the first two run inside withCurrentAssignment,
 * which reads the session again and repeats the change once if that number has moved on.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { CloudEnvironmentRepository } from "../../shared/cloud/cloud-environments.ts";
import {
  type CloudRepositoryManifest,
  type CloudSessionRepository,
  readCloudRepositoryManifest,
  readCloudSessionRepository,
} from "../../shared/cloud/cloud-repositories.ts";
import type { CodingHarnessSession } from "../../shared/cloud/cloud-session.ts";
import { t } from "../../shared/language/ui-language.ts";
import { asRecord, asString } from "../../shared/text/json-values.ts";
import { resumeAndRead } from "./agent-client.ts";
import { askSandbox, readable, sessionPath } from "./sandbox-client.ts";
import { refusedHere, SandboxError } from "./sandbox-error.ts";
import { readSandboxSession } from "./sandbox-sessions.ts";

const CLONE_READY_TIMEOUT_MS = 3 * 60_000;
const CLONE_READY_POLL_MS = 2000;
/**
 * Limits the clone request alone; the time spent waiting for the session to become ready counts
 * against CLONE_READY_TIMEOUT_MS instead.
 */
const CLONE_REQUEST_TIMEOUT_MS = 10 * 60_000;
const PUSH_TIMEOUT_MS = 15 * 60_000;
const PULL_REQUEST_TIMEOUT_MS = 2 * 60_000;
const WORKSPACE = "/workspace";

/** The time and a way to wait; tests replace both. */
interface Clock {
  now(): number;
  sleep(ms: number): Promise<unknown>;
}

const wallClock: Clock = { now: Date.now, sleep };

const repositoriesPath = (sessionId: string, repositoryId?: number) =>
  sessionPath(sessionId, `/github/repositories${repositoryId === undefined ? "" : `/${repositoryId}`}`);

export async function readManifest(
  sessionId: string,
  manifestVersion: number,
): Promise<CloudRepositoryManifest> {
  // Checked before asking, so a version below 1 is refused without any request.
  assertRepositories(manifestVersion);
  return readable(readCloudRepositoryManifest(await askSandbox(repositoriesPath(sessionId))));
}

/** Adds one repository to the session, once its computer can take it; a stopped one is woken. */
export async function cloneRepository(
  sessionId: string,
  { repositoryId, ref }: CloudEnvironmentRepository,
  clock = wallClock,
): Promise<CloudSessionRepository> {
  // Fixed once for the whole call: if the assignment changes and ready runs again, the second wait
  // gets only what is left of the three minutes.
  const deadline = clock.now() + CLONE_READY_TIMEOUT_MS;
  const ready = () => clonableSession(sessionId, deadline, clock);
  return withCurrentAssignment(await ready(), ready, async ({ assignmentGeneration }) => {
    // An absent or empty ref is left out of the body altogether.
    const body = { assignment_generation: assignmentGeneration, ...(ref && { ref }) };
    const request = { method: "PUT", body, timeoutMs: CLONE_REQUEST_TIMEOUT_MS } as const;
    const answer = await askSandbox(repositoriesPath(sessionId, repositoryId), request);
    return readable(readCloudSessionRepository(answer));
  });
}

async function clonableSession(
  sessionId: string,
  deadline: number,
  clock: Clock,
): Promise<CodingHarnessSession> {
  let session = await awakeSession(sessionId);
  // The deadline matters only while the session isn't clonable, so one that is ready at a late
  // read is still accepted. It is tested before each pause, so the wait can overrun by one pause
  // and one read.
  while (!isClonable(session)) {
    const { status } = session;
    if (status === "terminated" || status === "failed" || clock.now() > deadline) throw notReady(status);
    await clock.sleep(CLONE_READY_POLL_MS);
    session = await readSandboxSession(sessionId);
  }
  return session;
}

async function awakeSession(sessionId: string): Promise<CodingHarnessSession> {
  const session = await readSandboxSession(sessionId);
  // Comes before the resume, so that a computer that can't take repositories isn't woken for
  // nothing.
  assertRepositories(session.repositoryManifestVersion);
  return session.status === "stopped" ? resumeAndRead(sessionId) : session;
}

/** Repositories come before the set-up, and the agent after it: a session that waits for either can take them. */
function isClonable(session: CodingHarnessSession): boolean {
  const { status, assignmentGeneration, serviceReady, environmentSetupStatus } = session;
  const isUp = status === "running" || status === "idle";
  // A failed set-up counts as well. With status "running", generation 1 and serviceReady false,
  // "pending" makes the session clonable, while a missing set-up status does not.
  const waits = ["pending", "running", "failed"].includes(environmentSetupStatus ?? "");
  return isUp && assignmentGeneration > 0 && (serviceReady || waits);
}

/** Takes a repository off the session's computer. */
export async function dismissRepository(sessionId: string, repositoryId: number): Promise<void> {
  const session = await awakeSession(sessionId);
  // Removal needs only an assignment, not a clonable session, so nothing is polled here.
  if (session.assignmentGeneration < 1) throw notReady(session.status);
  const again = () => readSandboxSession(sessionId);
  await withCurrentAssignment(session, again, ({ assignmentGeneration }) => {
    const body = { assignment_generation: assignmentGeneration };
    return askSandbox(repositoriesPath(sessionId, repositoryId), { method: "DELETE", body });
  });
}

/** Makes a change that names the session's assignment; once more when the session got another one meanwhile. */
async function withCurrentAssignment<T>(
  session: CodingHarnessSession,
  readAgain: () => Promise<CodingHarnessSession>,
  change: (session: CodingHarnessSession) => Promise<T>,
): Promise<T> {
  try {
    // The await keeps a rejected change inside this try; returning the bare promise would skip the
    // catch and the second attempt.
    return await change(session);
  } catch (error) {
    const code = error instanceof SandboxError ? error.failure?.code : undefined;
    if (code !== "assignment_generation_changed") throw error;
  }
  // Outside the try, so a second failure reaches the caller, even one with the same code.
  return change(await readAgain());
}

/**
 * Pushes the repository's changes and asks for them to be taken over; answers the address of the pull request. It is
 * always the same branch, never forced: what came since goes on top of it.
 */
export async function createPullRequest(sessionId: string, repositoryId: number): Promise<string> {
  const { assignmentGeneration, repositoryManifestVersion } = await awakeSession(sessionId);
  const { repositories } = await readManifest(sessionId, repositoryManifestVersion);
  const repository = repositories.find((candidate) => candidate.repositoryId === repositoryId);
  if (repository?.status !== "ready" || !repository.defaultBranch) {
    throw refusedHere(
      t("Repositório ou branch base indisponível.", "Repository or base branch is unavailable."),
    );
  }
  const base = repository.defaultBranch;
  // Built only from the two ids, which keeps the name the same on every call: session "a_b.c" with
  // repository 7 gives "feat/session-a-b-c-7".
  const branch = `feat/session-${sessionId.replace(/[^A-Za-z0-9-]/g, "-")}-${repositoryId}`;
  // The added slashes make this compare whole folder names: "/workspace/app" passes and is sent as
  // "app", while "/workspace-old/app" is refused.
  const isInside = `${repository.checkoutPath}/`.startsWith(`${WORKSPACE}/`);
  if (branch === base || !isInside || assignmentGeneration < 1) throw new SandboxError("invalid-response");
  const place = { branch, checkout_path: repository.checkoutPath.slice(WORKSPACE.length + 1) };
  // Must succeed before the pull request is asked for, since that request names the branch pushed
  // here.
  await askSandbox(sessionPath(sessionId, "/github/push"), {
    method: "POST",
    body: { assignment_generation: assignmentGeneration, ...place, force: false },
    timeoutMs: PUSH_TIMEOUT_MS,
  });
  const answer = await askSandbox(sessionPath(sessionId, "/github/pull-request"), {
    method: "POST",
    body: { ...place, base, title: `Update ${repository.repository}`, body: "", draft: false },
    timeoutMs: PULL_REQUEST_TIMEOUT_MS,
  });
  const url = readable(asString(asRecord(answer)?.url));
  // canParse goes first because new URL throws on text that is not an absolute address.
  return readable(URL.canParse(url) && new URL(url).protocol === "https:" ? url : null);
}

function assertRepositories(manifestVersion: number): void {
  if (manifestVersion >= 1) return;
  throw refusedHere(
    t(
      "Este ambiente não oferece repositórios de sessão.",
      "This environment does not support session repositories.",
    ),
  );
}

const notReady = (status: string) =>
  refusedHere(
    t(
      `A sessão não ficou pronta para clonar (status: ${status}).`,
      `The session never became ready to clone (status: ${status}).`,
    ),
  );
