import { type ReadonlySignal, signal } from "@preact/signals";
import type { BranchPullRequest } from "../../../../shared/git/pull-request.ts";
import type { Host } from "../../../host/bridge.ts";
import type { Session } from "../../../store/session/session.ts";

export interface PullRequestState {
  /** null until it was read for the first time. */
  readonly found: ReadonlySignal<BranchPullRequest | null>;
  read(branch: string): Promise<void>;
  /** It took its time, and the person may look at another window by now. */
  tellNotCreated(reason: string): void;
}

/** Checks take minutes; nobody looks at them more often. */
const PENDING_MS = 20_000;

type Known = Extract<BranchPullRequest, { available: true }>;

const states = new WeakMap<Session, PullRequestState>();

export function pullRequestOf(host: Host, session: Session): PullRequestState {
  const state = states.get(session) ?? createPullRequestState(host, session);
  states.set(session, state);
  return state;
}

/** Follows the branch's pull request, and has the system tell what became of its checks. */
function createPullRequestState(host: Host, session: Session): PullRequestState {
  const found = signal<BranchPullRequest | null>(null);
  let wanted = "";
  let next: ReturnType<typeof setTimeout> | undefined;
  const read = async (branch: string) => {
    clearTimeout(next);
    if (wanted !== branch) found.value = null;
    wanted = branch;
    if (branch === "") return;
    const now = await host
      .request("app/github/pullRequest", { dir: session.folder.peek(), branch })
      // The client works on this computer's folders alone.
      .catch((): BranchPullRequest => ({ available: false }));
    if (wanted !== branch) return;
    const before = found.peek();
    found.value = now;
    if (!now.available) return;
    if (before?.available) notify(host, session, before, now);
    // Also when nobody looks at them any more: that is when one waits to be told.
    clearTimeout(next);
    if (now.checks?.pending) next = setTimeout(() => void read(branch), PENDING_MS);
  };
  return {
    found,
    read,
    tellNotCreated(detail) {
      const known = found.peek();
      const sessionId = session.id.peek();
      if (!known?.available || !sessionId) return;
      const repository = repositoryOf(known);
      void host.request("app/github/notify", { kind: "create-failed", sessionId, repository, detail });
    },
  };
}

const repositoryOf = ({ owner, repository }: Known) => `${owner}/${repository}`;

function notify(host: Host, session: Session, before: Known, now: Known): void {
  const sessionId = session.id.peek();
  const { checks, pullRequest } = now;
  if (!sessionId || !pullRequest || before.pullRequest?.number !== pullRequest.number) return;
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
