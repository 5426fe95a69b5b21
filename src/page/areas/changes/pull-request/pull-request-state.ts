import { type ReadonlySignal, signal } from "@preact/signals";
import type { BranchPullRequest } from "../../../../shared/git/pull-request.ts";
import type { Host } from "../../../host/bridge.ts";
import { onePer } from "../../../store/one-per.ts";
import type { Session } from "../../../store/session/session.ts";

export interface PullRequestState {
  /** null until it was first read. */
  readonly found: ReadonlySignal<BranchPullRequest | null>;
  /** Notifications lead to the session that read last; a new one can't be led to yet. */
  read(branch: string, session: Session): Promise<void>;
  /** Shows a system notification, since creating takes a while and the person may be in another window by then. */
  tellNotCreated(reason: string): void;
}

/** Checks take minutes, so this is often enough. */
const PENDING_MS = 20_000;
/** For this long after a push, the server may not list the new checks yet. */
const UNLISTED_MS = 120_000;

type Known = Extract<BranchPullRequest, { available: true }>;

const foldersOf = onePer((_host: Host) => new Map<string, PullRequestState>());

/** Sessions in the same folder share its branch, and with it the pull request, so that each news is told once. */
export function pullRequestOf(host: Host, session: Session): PullRequestState {
  const states = foldersOf(host);
  const folder = session.folder.value;
  const state = states.get(folder) ?? createPullRequestState(host, folder);
  states.set(folder, state);
  return state;
}

/** Follows the branch's pull request, and shows a system notification with the result of its checks. */
function createPullRequestState(host: Host, dir: string): PullRequestState {
  const found = signal<BranchPullRequest | null>(null);
  let wanted = "";
  let sessionId: string | null = null;
  let next: ReturnType<typeof setTimeout> | undefined;
  const look = async (branch: string) => {
    clearTimeout(next);
    if (wanted !== branch) found.value = null;
    wanted = branch;
    if (branch === "") return;
    const now = await host
      .request("app/github/pullRequest", { dir, branch })
      // The command-line client only works with folders on this computer.
      .catch((): BranchPullRequest => ({ available: false }));
    if (wanted !== branch) return;
    const before = found.peek();
    // When one look fails, for example because the computer has just woken, what is known stays.
    const known = before?.available && !now.available ? before : now;
    found.value = known;
    if (!known.available) return;
    if (before?.available && sessionId) notify(host, sessionId, before, known);
    // Continue without an open panel too, since the person then relies on the notification.
    clearTimeout(next);
    const { checks, pullRequest } = known;
    const mayGetChecks = Date.now() - Date.parse(pullRequest?.updatedAt ?? "") < UNLISTED_MS;
    if (checks?.pending || mayGetChecks) next = setTimeout(() => void look(branch), PENDING_MS);
  };
  return {
    found,
    read(branch, session) {
      sessionId = session.id.peek() ?? sessionId;
      return look(branch);
    },
    tellNotCreated(detail) {
      const known = found.peek();
      if (!known?.available || !sessionId) return;
      const repository = repositoryOf(known);
      void host.request("app/github/notify", { kind: "create-failed", sessionId, repository, detail });
    },
  };
}

const repositoryOf = ({ owner, repository }: Known) => `${owner}/${repository}`;

function notify(host: Host, sessionId: string, before: Known, now: Known): void {
  const { checks, pullRequest } = now;
  if (!pullRequest || before.pullRequest?.number !== pullRequest.number) return;
  const notice = {
    sessionId,
    repository: repositoryOf(now),
    number: pullRequest.number,
  };
  if (before.checks?.pending && checks && checks.pending === 0) {
    const { failed } = checks;
    void host.request(
      "app/github/notify",
      failed > 0 ? { ...notice, kind: "checks-failed", count: failed } : { ...notice, kind: "checks-passed" },
    );
  }
  const seen = new Set(before.reviewComments?.map(({ id }) => id));
  const fresh = before.reviewComments ? (now.reviewComments?.filter(({ id }) => !seen.has(id)) ?? []) : [];
  if (fresh.length > 0) {
    void host.request("app/github/notify", { ...notice, kind: "review-comments", count: fresh.length });
  }
}
