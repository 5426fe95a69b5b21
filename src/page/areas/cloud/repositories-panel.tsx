/*
 * Shows the computer behind a cloud session and lets a person act on it: clone, push or remove a
 * repository, run the setup, suspend or resume. The data comes from signals on the session's
 * `computer` object, which is asked to read again on mount, when the session's status changes and
 * once a minute. Actions of the repository rows go through the panel's `run`, so their errors
 * appear at the top. The setup and the clocks have a `useAction` of their own and show errors next
 * to their buttons.
 */
import { useEffect, useState } from "preact/hooks";
import type { CloudSessionRepository } from "../../../shared/cloud/cloud-repositories.ts";
import type { CloudSessionLifecycle } from "../../../shared/cloud/cloud-session.ts";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { minuteClock } from "../../ui/clock.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { Mark } from "../../ui/mark.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { dayTimeText } from "../../words/times.ts";
import { type Computer, computerOf } from "./computer.ts";
import { runSetup } from "./prepare.ts";
import { AddRepository } from "./repository-choice.tsx";
import { cloudAccount } from "./state.ts";
import { texts } from "./texts.ts";
import "./cloud.css";

/** Read regularly, since any use of the computer extends its time. */
const READ_EVERY_MS = 60_000;

/** The repositories on a cloud session's computer, their pull requests, and how long the computer stays. */
export default function RepositoriesPanel({ session }: { session: Session }) {
  const { host } = useWorkbench();
  const account = cloudAccount(host);
  const computer = computerOf(host, session);
  const { run, problem } = useAction();
  /** Separate, so that a successful regular read does not remove the error of another action. */
  const reading = useAction();
  const status = session.status.value;
  // A failure is dropped because the account only supplies names and the choice of further
  // repositories here. Without it, a clone in progress is listed by its number through `nameOf`,
  // and the rest of the panel works from `computer`.
  useEffect(() => {
    // The clones are still there when the GitHub account is no longer connected.
    void account.read().catch(() => undefined);
  }, [account]);
  // Depends on `status` so that the start or end of a turn is followed by a read at once instead
  // of up to a minute later. The cleanup clears the old timer before the next one starts, so a
  // panel has one timer at a time.
  useEffect(() => {
    // `computer.read` is handed over without its object, as are `suspend` and `resume` further
    // down, so these functions must not rely on `this`.
    const read = () => void reading.run(computer.read);
    read();
    const timer = setInterval(read, READ_EVERY_MS);
    return () => clearInterval(timer);
  }, [computer, status]);

  // As long as there is no manifest, the block below the list is left out: neither the text for an
  // empty computer nor the button to add can be right before the repositories and their limit are
  // known.
  const manifest = computer.manifest.value;
  const repositories = manifest?.repositories ?? [];
  const known = repositories.map(({ repositoryId }) => repositoryId);
  // Clones that were asked for but are not in the manifest yet get a plain row. With 1 and 2 in
  // the manifest and 2 and 3 being cloned, this leaves 3; repository 2 shows its progress in its
  // own row, so no repository is listed twice.
  const added = computer.cloning.value.filter((id) => !known.includes(id));
  return (
    <div class="cloud-panel">
      <Failure message={problem || reading.problem} />
      <ul>
        {repositories.map((repository) => (
          <Repository key={repository.repositoryId} computer={computer} repository={repository} run={run} />
        ))}
        {added.map((id) => (
          <li class="held" key={id}>
            <b class="cut">{account.nameOf(id)}</b>
            <small>
              <Mark state="runs" />
              {texts.cloning()}
            </small>
          </li>
        ))}
      </ul>
      {manifest && (
        <div class="more">
          {repositories.length + added.length === 0 && <p class="dim">{texts.noRepositories()}</p>}
          {repositories.length + added.length < manifest.maxRepositories && (
            <AddRepository
              taken={[...known, ...added]}
              add={(repositoryId) => void run(() => computer.clone(repositoryId, null))}
            />
          )}
          {repositories.length > 0 && (
            <span class="faint">{texts.ofMost(repositories.length, manifest.maxRepositories)}</span>
          )}
        </div>
      )}
      <Setup session={session} computer={computer} />
      <span class="grow" />
      {computer.lifecycle.value && (
        <Clocks computer={computer} lifecycle={computer.lifecycle.value} isAtWork={status === "running"} />
      )}
    </div>
  );
}

/**
 * `run` belongs to the panel, so a row has no place for errors itself; whatever its actions throw
 * is shown above the list.
 */
interface RepositoryProps {
  computer: Computer;
  repository: CloudSessionRepository;
  run: (act: () => Promise<unknown>) => Promise<boolean>;
}

function Repository({ computer, repository, run }: RepositoryProps) {
  const { host } = useWorkbench();
  const [isDismissing, setDismissing] = useState(false);
  const { repositoryId, owner, repository: title, status, pullRequest, failure, requestedRef } = repository;
  const name = `${owner}/${title}`;
  // Two sources count: the status in the manifest and the requests still under way. During another
  // try the manifest can still say "failed", and the second source is what shows the row as
  // cloning and disables its buttons.
  const isCloning = status === "cloning" || computer.cloning.value.includes(repositoryId);
  const isPushing = computer.pushing.value.includes(repositoryId);
  // The manifest's address wins. The one noted in `created` fills the gap as long as the manifest
  // has no address for the pull request.
  const url = pullRequest?.url ?? computer.created.value.get(repositoryId);
  // Wider than a test of `url`: a pull request known without an address still turns the label into
  // "Push again", while the button to open it stays hidden.
  const hasPullRequest = pullRequest !== null || url !== undefined;
  // The first push and later ones make the same call; only the label and the style of the button
  // differ.
  const push = () => run(() => computer.createPullRequest(repositoryId));
  return (
    <li class="held">
      <b class="cut" title={name}>
        {name}
      </b>
      <small>
        <Mark state={isCloning || isPushing ? "runs" : status === "failed" ? "failed" : "idle"} />
        {isCloning ? texts.cloning() : isPushing ? texts.pushing() : stateText(repository)}
      </small>
      <span class="actions">
        {url && (
          <button
            type="button"
            class="button quiet"
            onClick={() =>
              void host.request("app/links/open", { url, pullRequestTarget: "existing", execution: "cloud" })
            }
          >
            <Icon name="out" />
            {texts.open()}
          </button>
        )}
        {status === "ready" && !isCloning && (
          <button
            type="button"
            class={hasPullRequest ? "button" : "button quiet"}
            disabled={isPushing}
            onClick={push}
          >
            {hasPullRequest ? texts.pushAgain() : texts.createPullRequest()}
          </button>
        )}
        {status === "failed" && failure?.retryable !== false && (
          <button
            type="button"
            class="button quiet"
            disabled={isCloning}
            onClick={() => void run(() => computer.clone(repositoryId, requestedRef))}
          >
            {texts.tryAgain()}
          </button>
        )}
        <IconButton
          icon="cross"
          name={texts.takeAway(name)}
          disabled={isCloning || isPushing}
          press={() => setDismissing(true)}
        />
      </span>
      {isDismissing && (
        <Question
          title={texts.dismissTitle(name)}
          close={() => setDismissing(false)}
          yes={texts.remove()}
          act={() => void run(() => computer.dismiss(repositoryId))}
        >
          <p>{texts.dismissDetail()}</p>
        </Question>
      )}
    </li>
  );
}

/**
 * The order decides what the row says: a failure's message first, then the pull request, then the
 * plain ref. A failed repository without failure details falls through to the other two. Number 12
 * with no base branch of its own and the default branch "main" gives "Pull request #12 to main".
 */
function stateText({ status, failure, ref, pullRequest, defaultBranch }: CloudSessionRepository): string {
  if (status === "failed" && failure) return failure.message;
  if (!pullRequest) return ref;
  return texts.pullRequest(pullRequest.number, pullRequest.baseBranch ?? defaultBranch ?? "");
}

/** The state of the environment's script, unless it has ended well. */
function Setup({ session, computer }: { session: Session; computer: Computer }) {
  const workbench = useWorkbench();
  // This action is separate from the panel's, so a setup error stays beside the button that can
  // repeat the setup.
  const { isBusy, problem, run } = useAction();
  const state = computer.setup.value;
  // A failure is shown in every session status, whereas a pending setup is hidden during a turn.
  const isFailed = state === "failed";
  // Before the first turn the conversation shows it instead.
  const isShown = isFailed || (state === "pending" && session.status.value !== "running");
  // `isBusy` keeps the row in place during a run even if the state changes meanwhile; otherwise
  // the progress text would vanish. The return comes after the hooks, which have to be called in
  // the same order on every render.
  if (!isShown && !isBusy) return null;
  // The read is in `finally` so that the row also gets the new state after a failed run. The error
  // of `runSetup` still reaches `run` afterwards, unless the read itself throws and takes its
  // place.
  const setUp = async () => {
    try {
      // `peek` takes the id at the moment of the click and subscribes nothing to it.
      await runSetup(workbench, session.id.peek() ?? "");
    } finally {
      await computer.read();
    }
  };
  return (
    <div class="held">
      <span>{isBusy ? texts.settingUp() : isFailed ? texts.setupHasFailed() : texts.setupWaits()}</span>
      <span class="actions">
        <button type="button" class="button quiet" disabled={isBusy} onClick={() => void run(setUp)}>
          {isFailed ? texts.tryAgain() : texts.setUp()}
        </button>
      </span>
      <Failure message={problem} />
    </div>
  );
}

/**
 * `isAtWork` comes from the session's status, not from the lifecycle: the computer can be on while
 * no turn is running.
 */
interface ClocksProps {
  computer: Computer;
  lifecycle: CloudSessionLifecycle;
  isAtWork: boolean;
}

/**
 * Separates three cases: gone (a title and no button), stopped (how long the files stay, and a way
 * to resume) and all others (the two time limits, and a way to suspend).
 */
function Clocks({ computer, lifecycle, isAtWork }: ClocksProps) {
  const { isBusy, problem, run } = useAction();
  const [isAsking, setAsking] = useState(false);
  const { status, stopReason, idleExpiresAt, absoluteExpiresAt, workspaceExpiresAt } = lifecycle;
  // Read from a signal so that the times are worded anew as the clock advances, without a new
  // lifecycle.
  const now = minuteClock.value;
  const isGone = status === "terminated" || status === "failed";
  const isStopped = status === "stopped";
  const end = absoluteExpiresAt ? Date.parse(absoluteExpiresAt) : undefined;
  // The checks go from final to passing: a computer that is gone or stopped must not announce a
  // coming suspension, even if its lifecycle still carries an idle time. A stop without a reason
  // is worded like one by the user.
  const title = () => {
    if (isGone) return texts.ended();
    if (isStopped) return texts.stopped[stopReason ?? "user_suspend"]();
    return idleExpiresAt ? texts.suspendedAt(dayTimeText(Date.parse(idleExpiresAt), now)) : texts.running();
  };
  // The idle time itself is in the title, so this line only adds its condition. With both limits
  // set it reads "If nobody uses it until then. Ends …"; with one of them, `filter` removes the
  // empty part so that no stray space remains.
  const details = () => {
    if (isGone) return "";
    if (isStopped) {
      return workspaceExpiresAt ? texts.keptUntil(dayTimeText(Date.parse(workspaceExpiresAt), now)) : "";
    }
    const ending = end === undefined ? "" : texts.endsAt(dayTimeText(end, now));
    return [idleExpiresAt ? texts.ifUnused() : "", ending].filter(Boolean).join(" ");
  };
  return (
    <div class="held clocks">
      <span>{title()}</span>
      <small>{details()}</small>
      {isAsking && (
        <Question
          title={texts.suspendTitle()}
          close={() => setAsking(false)}
          yes={texts.suspendYes()}
          act={() => void run(computer.suspend)}
        >
          <p>{texts.suspendDetail()}</p>
        </Question>
      )}
      {!isGone && (
        <span class="actions">
          <button
            type="button"
            class={isStopped ? "button quiet" : "button"}
            disabled={isBusy}
            onClick={() => {
              // Only suspending during a turn asks first, because it interrupts the agent.
              // Suspending an idle computer and resuming a stopped one start at once.
              if (isAtWork && !isStopped) setAsking(true);
              else void run(isStopped ? computer.resume : computer.suspend);
            }}
          >
            {isStopped ? texts.resume() : texts.suspend()}
          </button>
        </span>
      )}
      <Failure message={problem} />
    </div>
  );
}
