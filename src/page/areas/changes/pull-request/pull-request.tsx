/*
 * Shows what is known of the branch's pull request in the changes panel: its checks and review
 * comments, a way to create one, or a hint about what is missing on this computer. The data comes
 * from the state that sessions in the same folder share; the components below only render it. A
 * new tip and a timer cause new readings, and so does a successful creation. Failed checks and
 * review comments can be handed to the agent, which happens as a message in the session's
 * conversation.
 */
import { useSignalEffect } from "@preact/signals";
import { useEffect } from "preact/hooks";
import type { BranchPullRequest, CheckSummary, ReviewComment } from "../../../../shared/git/pull-request.ts";
import type { Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { revealed } from "../../../text/revealed.ts";
import { Failure, useAction } from "../../../ui/action.tsx";
import { Icon } from "../../../ui/icons.tsx";
import { Mark } from "../../../ui/mark.tsx";
import { MenuItem, Popup } from "../../../ui/surfaces/popup.tsx";
import { GitFailure, StopButton, useStopping } from "../commit-form.tsx";
import { quoted } from "../quoted.ts";
import type { Changes } from "../state.ts";
import { texts } from "../texts.ts";
import { type PullRequestState, pullRequestOf } from "./pull-request-state.ts";

const CLIENT_ADDRESS = "https://cli.github.com/";
/** How often to look for changes by other people. Pending checks are followed separately. */
const LOOK_MS = 120_000;

type Found = Extract<BranchPullRequest, { available: true }>;
/**
 * Says only that there is a pull request. It may be merged or closed as well, and `Existing` shows
 * those too.
 */
type OpenPullRequest = Found & Required<Pick<Found, "pullRequest">>;

/** The branch's pull request, or a form to create one. */
export function PullRequest({ session, changes }: { session: Session; changes: Changes }) {
  const { host, projects } = useWorkbench();
  const state = pullRequestOf(host, session);
  const found = state.found.value;
  const branch = changes.scope.value?.branch ?? "";
  useSignalEffect(() => {
    // Reading the value subscribes the effect to the tip, so a commit or a switch that moves it
    // causes a new look. The branch is only peeked at, so that it doesn't cause a look of its own.
    changes.tip.value;
    void state.read(changes.scope.peek()?.branch ?? "", session);
  });
  // Does no first look itself, since the effect above does that. The timer must start anew with
  // another branch or session, or it would go on asking for the old one and reset the state to it.
  useEffect(() => {
    const timer = setInterval(() => void state.read(branch, session), LOOK_MS);
    return () => clearInterval(timer);
  }, [state, branch, session]);

  // Also the case after a switch to another branch: the state goes back to null until the new
  // answer is there, so the old branch's pull request isn't shown under the new name.
  if (!found) return null;
  if (!found.available) {
    // Undefined both for a folder whose repository isn't known and for one without a remote. Hints
    // about the client would be of no use there.
    const isOnServer = projects.repositories.value.get(session.folder.value)?.remote !== undefined;
    if (!isOnServer) return null;
    if (found.signInMissing) return <NoSignIn />;
    return found.clientMissing ? <NoClient /> : null;
  }
  const { pullRequest } = found;
  const { base, hasNews } = changes.standing.value;
  // A missing state counts as open, and case doesn't matter, so "OPEN" is open too. After a merge
  // this is false, and the branch can get another pull request: the old one and the form then
  // stand one above the other.
  const isOpen = pullRequest && ["", "open"].includes((pullRequest.state ?? "").toLowerCase());
  return (
    <section class="pull-request" aria-label="Pull request">
      {pullRequest && <Existing found={{ ...found, pullRequest }} session={session} />}
      {/* Without a known base (it may not exist on this computer) a pull request is still possible. */}
      {!isOpen && branch !== found.defaultBranch && (base === "" || hasNews) && (
        <Create
          branch={branch}
          session={session}
          state={state}
          done={() => Promise.all([changes.read(), state.read(branch, session)])}
        />
      )}
    </section>
  );
}

function NoClient() {
  return (
    <section class="pull-request" aria-label="Pull request">
      <div class="strip">
        <p class="dim">{texts.noClient()}</p>
        <a class="button quiet" href={CLIENT_ADDRESS} target="_blank" rel="noreferrer">
          {texts.getClient()}
        </a>
      </div>
    </section>
  );
}

function NoSignIn() {
  return (
    <section class="pull-request" aria-label="Pull request">
      <p class="line dim">{texts.noSignIn()}</p>
    </section>
  );
}

interface CreateProps {
  branch: string;
  session: Session;
  state: PullRequestState;
  done: () => Promise<unknown>;
}

function Create({ branch, session, state, done }: CreateProps) {
  const { host } = useWorkbench();
  const { isBusy, problem, run } = useAction();
  const stopping = useStopping(isBusy);
  // The choice is merged into the request: an empty one creates a pull request that is ready for
  // review, `pushOnly` leaves the rest to the person in the browser.
  const create = (how: { draft?: boolean; pushOnly?: boolean }) =>
    run(async () => {
      const created = await host.request("app/github/createPullRequest", {
        dir: session.folder.peek(),
        branch,
        ...how,
      });
      if (!created.ok) {
        // The notification gets only the first line, the panel the whole message. The state must
        // be told before the throw, which ends the action and skips `done`.
        const [reason = ""] = created.error.split("\n");
        state.tellNotCreated(reason);
        throw new Error(created.error);
      }
      // Without an address no pull request was created yet, so the page that compares the branch
      // opens with its form unfolded. The name is encoded because it may contain a slash:
      // "vorq/json" becomes "vorq%2Fjson".
      if (!("url" in created)) {
        await host.request("app/links/open", {
          url: `${created.repositoryUrl}/compare/${encodeURIComponent(created.headRef)}?expand=1`,
          pullRequestTarget: "create_form",
          execution: "local",
        });
      }
      // Awaited within the action, so that it ends only after the changes and the pull request
      // have been read again.
      await done();
    });
  const ways = [
    { label: texts.createReady(), detail: texts.fromCommits(), how: {} },
    { label: texts.createDraft(), detail: texts.fromCommits(), how: { draft: true } },
    { label: texts.createByHand(), how: { pushOnly: true } },
  ];
  return (
    <>
      <div class="strip">
        <p class="dim">{texts.noPullRequest()}</p>
        {stopping && <StopButton stopping={stopping} dir={session.folder.value} />}
        <Popup
          role="menu"
          class="quiet"
          disabled={isBusy}
          label={
            <>
              {isBusy ? texts.creating() : texts.create()}
              <Icon name="down" />
            </>
          }
        >
          {(close) =>
            ways.map(({ label, detail, how }) => (
              <MenuItem
                key={label}
                act={() => {
                  close();
                  void create(how);
                }}
              >
                <span>
                  {label}
                  {detail && <small>{detail}</small>}
                </span>
              </MenuItem>
            ))
          }
        </Popup>
      </div>
      {problem && <GitFailure message={problem} />}
    </>
  );
}

function Existing({ found, session }: { found: OpenPullRequest; session: Session }) {
  const { host } = useWorkbench();
  const { pullRequest, checks, reviewComments } = found;
  const { number, url, draft, state = "", baseBranch = found.defaultBranch ?? "" } = pullRequest;
  // Merged and closed win over draft, since a draft can be closed without ever becoming ready. An
  // open pull request that is no draft gets no extra word.
  const condition =
    { merged: texts.merged(), closed: texts.closed() }[state.toLowerCase()] ?? (draft ? texts.draft() : "");
  // For review comments null and an empty list differ: null shows a line of text about them, while
  // an empty list or a missing one shows nothing.
  return (
    <>
      <div class="strip">
        <p>
          {texts.pullRequest(number, baseBranch)}
          {condition && <span class="dim"> · {condition}</span>}
        </p>
        {url && (
          <button
            type="button"
            class="button quiet"
            onClick={() =>
              void host.request("app/links/open", { url, pullRequestTarget: "existing", execution: "local" })
            }
          >
            <Icon name="out" />
            {texts.open()}
          </button>
        )}
      </div>
      {checks && <Checks checks={checks} number={number} session={session} />}
      {reviewComments === null && <p class="line dim">{texts.noComments()}</p>}
      {reviewComments && reviewComments.length > 0 && (
        <Comments comments={reviewComments} number={number} session={session} />
      )}
    </>
  );
}

function Checks({ checks, number, session }: { checks: CheckSummary; number: number; session: Session }) {
  const { conversation, host } = useWorkbench();
  const { isBusy, problem, run } = useAction();
  const { passed, failed, pending, skipped, canceled, failures } = checks;
  // Counts of zero become false and are filtered out below. With 3 passed, 2 failed and 1 pending,
  // three parts remain, the failed ones first. Skipped and canceled checks share one number.
  const counts = [
    failed > 0 && texts.failed(failed),
    pending > 0 && texts.pending(pending),
    passed > 0 && texts.passed(passed),
    skipped + canceled > 0 && texts.left(skipped + canceled),
  ];
  const fix = async () => {
    // Several failed checks can belong to one run, whose log is needed once, and a check without a
    // run has no log to ask for. Failures with the runs 7, 7 and none give [7]. The names of all
    // three still go into the request.
    const runIds = [...new Set(failures.flatMap(({ runId }) => runId ?? []))];
    const { log } = await host.request("app/github/checkLogs", { dir: session.folder.peek(), runIds });
    await conversation.sendText(
      session,
      texts.fixRequest(
        number,
        failures.map(({ name }) => name),
        log,
      ),
      {
        kind: "pull-request-checks-fix",
        failedCheckCount: failed,
        runCount: runIds.length,
        logsAvailable: log !== "",
      },
    );
  };
  // One failure is enough for the failed mark, even while other checks are pending.
  return (
    <>
      <div class="strip">
        <Mark state={failed > 0 ? "failed" : pending > 0 ? "runs" : "idle"} />
        <p>
          {texts.checks()}: {counts.filter(Boolean).join(" · ")}
          {failures.length > 0 && <small>{failures.map(({ name }) => name).join(", ")}</small>}
        </p>
        {failed > 0 && (
          <button type="button" class="button quiet" disabled={isBusy} onClick={() => void run(fix)}>
            {texts.fixChecks()}
          </button>
        )}
      </div>
      <Failure message={problem} />
    </>
  );
}

interface CommentsProps {
  comments: readonly ReviewComment[];
  number: number;
  session: Session;
}

function Comments({ comments, number, session }: CommentsProps) {
  const { conversation } = useWorkbench();
  // Gives "src/state/json-file.ts:21", the path alone when the line is missing, and an empty
  // string for a comment on no file.
  const placeOf = ({ path, line }: ReviewComment) => (path && line ? `${path}:${line}` : (path ?? ""));
  const address = () => {
    // The place and the author are quoted together with the body, since these are words of others
    // too. Every line gets its own mark, so a line break in a body can't end the quote, and the
    // empty line between two comments keeps them apart.
    const said = comments.map((comment) =>
      quoted(`${placeOf(comment)} (${comment.author})\n${comment.body}`),
    );
    void conversation.sendText(session, texts.addressRequest(number, said.join("\n\n")), {
      kind: "pull-request-review-address",
      reviewCommentCount: comments.length,
    });
  };
  return (
    <>
      <div class="strip">
        <p>{texts.comments(comments.length)}</p>
        <button type="button" class="button quiet" onClick={address}>
          {texts.addressComments()}
        </button>
      </div>
      <ul class="comments">
        {comments.map((comment) => (
          <li key={comment.id}>
            <small>
              {comment.author}
              {comment.path && <code> {placeOf(comment)}</code>}
            </small>
            {/* As it is written: Markdown can hide words, which the agent would take for the person's. */}
            <p>{revealed(comment.body)}</p>
          </li>
        ))}
      </ul>
    </>
  );
}
