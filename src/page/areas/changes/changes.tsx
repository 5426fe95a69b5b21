/*
 * Renders what has changed in a session's folder as one of three comparisons: the uncommitted
 * files, the commits of the branch since its start, or the agent's edits since the text before
 * them. SessionChanges starts the reads and holds the chosen view, while the object from changesOf
 * carries scope, line counts and picked files as signals, which the parts below it read for
 * themselves. Each view puts a file list above one open file and remembers the wanted path; when
 * that path has left the list, another file takes its place. Without a scope from git, only the
 * agent's edits can be shown.
 */
import { useSignalEffect } from "@preact/signals";
import { useEffect, useState } from "preact/hooks";
import { documentKind } from "../../../shared/documents/documents.ts";
import type { CommitChange, CommitScope } from "../../../shared/git/commit-selection.ts";
import type { RepoChange } from "../../../shared/git/repo-review.ts";
import { readInIntervals } from "../../store/repeated-read.ts";
import { filesAsOf, type Session } from "../../store/session/session.ts";
import { documentOpener } from "../../store/window/documents.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { ChoiceMenu } from "../../ui/surfaces/popup.tsx";
import { folderPath } from "../../words/folders.ts";
import { CommentStrip } from "./comments/comment-strip.tsx";
import { CommitForm } from "./commit-form.tsx";
import { Counts, FileList } from "./file-list.tsx";
import { ComparedFile, SelectedFile } from "./file-view.tsx";
import { PullRequest } from "./pull-request/pull-request.tsx";
import { pullRequestOf } from "./pull-request/pull-request-state.ts";
import { comparedFile, editedFiles, type Place, pathFromFolder, textAt, textNow } from "./session-edits.ts";
import { type Changes, changesOf } from "./state.ts";
import { texts } from "./texts.ts";
import "./changes.css";

/** While the agent or a commit's hooks run, files change without an event, so the panel reads them this often. */
const READ_WHILE_RUNNING_MS = 4000;

/** In each of them, a file stays open once the person begins something in it, such as a comment. */
type View = "uncommitted" | "branch" | "session";

/** The key gives each session its own view and results. */
export default function ChangesPanel({ session }: { session: Session }) {
  return <SessionChanges key={session} session={session} />;
}

/** The session's changes, with the forms for a commit and a pull request. */
function SessionChanges({ session }: { session: Session }) {
  const { host, hosts, layout } = useWorkbench();
  const changes = changesOf(host, session, layout);
  const [view, setView] = useState<View>("uncommitted");
  const scope = changes.scope.value;
  // A commit counts as running too, because its hooks can rewrite files while the agent itself is
  // idle.
  const isRunning = session.status.value === "running" || scope?.isCommitting === true;
  // Signals read synchronously in here become dependencies, so a session that moves to another
  // folder runs all three steps again. The read is not awaited; its outcome arrives through the
  // signals of `changes`.
  useSignalEffect(() => {
    hosts.reach(session.folder.value);
    filesAsOf(session);
    void changes.read();
  });
  // Whatever `watch` returns is handed to Preact as the cleanup, so it runs when the panel closes
  // or `changes` is replaced.
  useEffect(() => changes.watch(), [changes]);
  useEffect(() => {
    const read = () => void changes.read();
    window.addEventListener("focus", read);
    // `changes.read` is passed on without its object, here and as `refresh` below, so it has to
    // work without `this`. When `isRunning` flips, the whole effect is torn down and set up again,
    // which starts or ends the interval; `stop` is undefined while nothing runs.
    const stop = isRunning ? readInIntervals(changes.read, READ_WHILE_RUNNING_MS) : undefined;
    return () => {
      window.removeEventListener("focus", read);
      stop?.();
    };
  }, [changes, isRunning]);

  // These returns have to stay below the hooks, which must run in the same order on every render.
  // Neither scope nor problem means that no read has finished yet; a problem alone leads to the
  // view without git. If both exist, the known scope stays on screen with the problem as a line
  // above it.
  if (!scope && !changes.problem.value) return <p class="panel-empty reading">{texts.reading()}</p>;
  if (!scope) return <WithoutGit session={session} problem={changes.problem.value} />;
  return (
    // The person may come from another program and move the mouse here before clicking, so read again.
    <div class="changes" onPointerEnter={() => void changes.read()}>
      <Head session={session} changes={changes} view={view} setView={setView} />
      {changes.problem.value && <p class="line dim">{changes.problem}</p>}
      <PullRequest session={session} changes={changes} />
      {view === "uncommitted" && <Uncommitted session={session} changes={changes} />}
      {view === "branch" && <OfBranch session={session} changes={changes} />}
      {view === "session" && <OfSession session={session} place={scope} />}
      <CommentStrip session={session} place={scope} />
      {view === "uncommitted" && <CommitForm session={session} changes={changes} />}
    </div>
  );
}

/** Without git, the panel still shows what the agent has edited. */
function WithoutGit({ session, problem }: { session: Session; problem: string }) {
  // The session's folder takes the place of the repository root, and the empty `folder` says that
  // the session sits directly in that root.
  const place = { repoRoot: folderPath(session.folder.value), folder: "" };
  if (editedFiles(session, place).size === 0) return <p class="panel-empty">{problem}</p>;
  return (
    <div class="changes">
      <div class="head">
        <b class="grow cut">{texts.session()}</b>
      </div>
      <p class="line dim">{problem}</p>
      <OfSession session={session} place={place} />
      <CommentStrip session={session} place={place} />
    </div>
  );
}

/**
 * The view belongs to SessionChanges, since it decides both the chosen entry here and which body
 * is rendered below.
 */
interface HeadProps {
  session: Session;
  changes: Changes;
  view: View;
  setView: (view: View) => void;
}

function Head({ session, changes, view, setView }: HeadProps) {
  const { host } = useWorkbench();
  const { base, ahead } = changes.standing.value;
  const scope = changes.scope.value;
  const hasEdits = editedFiles(session, scope).size > 0;
  const choices: { value: View; label: string; detail: string }[] = [
    { value: "uncommitted", label: texts.uncommitted(), detail: texts.uncommittedDetail() },
  ];
  // Without commits ahead there is no range to compare, so the entry for the branch is not
  // offered.
  if (ahead.length > 0) {
    choices.push({ value: "branch", label: texts.branch(), detail: texts.ahead(ahead.length, base) });
  }
  // Uses the same `editedFiles` test as OfSession, so the entry appears when that view has at
  // least one file to list.
  if (hasEdits) choices.push({ value: "session", label: texts.session(), detail: texts.sessionDetail() });
  return (
    <div class="head">
      <Icon name="branch" />
      <b class="cut">{scope?.branch || texts.detached()}</b>
      <span class="grow cut faint">{ahead.length > 0 && texts.ahead(ahead.length, base)}</span>
      <ChoiceMenu name={texts.compare()} choices={choices} chosen={view} choose={setView} />
      <IconButton
        icon="reload"
        name={texts.readAgain()}
        press={() => {
          void changes.read();
          // The pull request has its own state, which `changes.read` is not asked to refresh here.
          // A detached head has no branch name and passes "".
          void pullRequestOf(host, session).read(scope?.branch ?? "", session);
        }}
      />
    </div>
  );
}

function Uncommitted({ session, changes }: { session: Session; changes: Changes }) {
  const openDocument = documentOpener(useWorkbench(), session);
  // Holds a wish, not the open file itself: the path can vanish from the scope after a commit, and
  // `open` then falls back without this state being reset.
  const [wanted, show] = useState<string>();
  const scope = changes.scope.value;
  if (!scope) return null;
  if (scope.changes.length === 0) return <p class="panel-empty">{texts.noChanges()}</p>;
  const picked = new Set(changes.selection.value.map(({ path }) => path));
  // First show a file that this session would commit, since there may be hundreds of others.
  const open =
    scope.changes.find(({ path }) => path === wanted) ??
    scope.changes.find(({ path }) => picked.has(path)) ??
    scope.changes[0];
  // Without a wanted path, the open file is the first picked one, so a changed pick could switch
  // files under the person. With b.ts and c.ts picked and b.ts open, unticking b.ts would jump to
  // c.ts; storing b.ts as wanted first prevents that.
  const pick = (paths: readonly string[], isPicked: boolean) => {
    // Keep the same file open.
    show(open?.path);
    changes.pick(paths, isPicked);
  };
  // Decides between the two ways to show the file below: SelectedFile, where parts can be chosen
  // for a commit, or the plain comparison in `onDisk`. A conflict in the open file, a blocked
  // repository or a commit in progress each lead to the plain one.
  const canCommit = !open?.conflict && !scope.blockedReason && !scope.isCommitting;
  // Creating the element reads nothing yet; FileOnDisk runs once it is rendered, either directly
  // or through `instead`.
  const onDisk = open && <FileOnDisk session={session} scope={scope} change={open} />;
  const paths = scope.changes.map(({ path }) => path);
  return (
    <>
      {paths.length > 1 && (
        <label class="all">
          <input
            type="checkbox"
            checked={picked.size === paths.length}
            ref={(box) => {
              // The ref is a new function on each render, so Preact calls it again every time,
              // with null for the old one, hence the check. With 2 of 5 files picked the box is
              // indeterminate, with 0 or 5 it is not.
              if (box) box.indeterminate = picked.size > 0 && picked.size < paths.length;
            }}
            onChange={(event) => pick(paths, event.currentTarget.checked)}
          />
          {texts.includeAll()}
        </label>
      )}
      <FileList
        files={scope.changes.map((change) => ({
          path: change.path,
          isPicked: picked.has(change.path),
          outcome: <Outcome change={change} changes={changes} />,
        }))}
        open={open?.path}
        show={show}
        pick={(path, isPicked) => pick([path], isPicked)}
      />
      {open && (
        <div class="review" key={open.path} onFocusIn={() => show(open.path)}>
          <div class="review-head">
            <code class="cut">{open.path}</code>
            <span class="grow" />
            {openDocument && documentKind(open.path) && (
              <button
                type="button"
                class="button"
                onClick={() => openDocument(pathFromFolder(scope, open.path))}
              >
                {texts.preview()}
              </button>
            )}
            {canCommit && open.staged && (open.unstaged || open.untracked) && (
              <ChoiceMenu
                name={texts.version()}
                choices={[
                  { value: "workingTree" as const, label: texts.onDisk() },
                  { value: "staged" as const, label: texts.staged() },
                ]}
                chosen={changes.versionOf(open)}
                choose={(source) => changes.chooseVersion(open.path, source)}
              />
            )}
          </div>
          {canCommit ? (
            <SelectedFile
              session={session}
              refresh={changes.read}
              scope={scope}
              item={{ path: open.path, source: changes.versionOf(open) }}
              instead={changes.versionOf(open) === "workingTree" && onDisk}
            />
          ) : (
            onDisk
          )}
        </div>
      )}
    </>
  );
}

interface FileOnDiskProps {
  session: Session;
  scope: CommitScope;
  change: CommitChange;
}

/** Compares the file on the disk with the last commit, for when no commit can be previewed, as during a merge. */
function FileOnDisk({ session, scope, change }: FileOnDiskProps) {
  const { host } = useWorkbench();
  const { path, from, untracked, indexStatus, worktreeStatus } = change;
  // In a conflict "D" means that this side had deleted the file, and a second "A" that only the other side has it.
  const isNew =
    scope.head === null || untracked || ["A", "D"].includes(indexStatus) || worktreeStatus === "A";
  const cwd = session.folder.value;
  return (
    <ComparedFile
      session={session}
      path={path}
      name={`${scope.snapshot} ${path}`}
      read={async () => {
        // A renamed file is stored under its old path in the last commit, so `from` is used there
        // and `path` on the disk.
        const [committed, after] = await Promise.all([
          textAt(host, cwd, "HEAD", from ?? path),
          textNow(host, cwd, scope.repoRoot, path),
        ]);
        // A missing committed text is normal for a new file and becomes "", which makes all of its
        // lines count as added. For any other file it means that the text couldn't be had, and it
        // must stay undefined so that no false comparison appears. `??` also keeps the "" of a
        // file that was committed empty.
        const before = committed ?? (isNew ? "" : undefined);
        if (before === undefined || after === undefined) return null;
        // Git may store a text with other line ends than the file on disk has.
        return { path, before, after: before.includes("\r\n") ? after : after.replaceAll("\r\n", "\n") };
      }}
      reason={texts.notCompared()}
    />
  );
}

function Outcome({ change, changes }: { change: CommitChange; changes: Changes }) {
  const { path, from, untracked, indexStatus, worktreeStatus, conflict } = change;
  const lines = changes.lines.value.get(path);
  // Has to come first: a conflicted file can carry a "D" in its status and would otherwise be
  // called deleted.
  if (conflict) return <>{texts.isConflicted()}</>;
  // A file that was only removed from the index is new again.
  if (!untracked && (indexStatus === "D" || worktreeStatus === "D")) return <>{texts.isDeleted()}</>;
  // Applies to a rename without counted line changes. A file both renamed and edited falls through
  // to its counts.
  if (from && !lines?.added && !lines?.removed) {
    // Shortens the old name if it lies in or below the new folder. For path "src/a/new.ts" the
    // folder is "src/a/", so "src/a/old.ts" becomes "old.ts", while "lib/old.ts" stays whole. At
    // the root, lastIndexOf gives -1, the folder is "", and the old path is kept in full.
    const folder = path.slice(0, path.lastIndexOf("/") + 1);
    return <>{texts.isRenamed(from.startsWith(folder) ? from.slice(folder.length) : from)}</>;
  }
  if (lines) return <Counts {...lines} />;
  // Reached without line counts, so a new file is at least named as such; other files get no text.
  return <>{untracked || indexStatus === "A" ? texts.isNew() : ""}</>;
}

/** All changes of the branch, by any author. */
function OfBranch({ session, changes }: { session: Session; changes: Changes }) {
  const { host } = useWorkbench();
  const [files, setFiles] = useState<readonly RepoChange[]>([]);
  const [wanted, show] = useState<string>();
  const cwd = session.folder.value;
  const { ahead, start } = changes.standing.value;
  // The first entry of `ahead` is taken as the tip of the branch, so the list has to start with
  // the newest commit.
  const head = ahead[0]?.sha ?? "";
  // Depends on the two commit ids as strings, so a fresh `standing` with the same ids makes no new
  // request. When they do change, `isCurrent` keeps a slow answer for the old range from replacing
  // the newer list.
  useEffect(() => {
    let isCurrent = true;
    void host.request("git/changes", { cwd, range: `${start}..${head}` }).then(({ changes: found }) => {
      if (isCurrent) setFiles(found);
    });
    return () => {
      isCurrent = false;
    };
  }, [host, cwd, start, head]);
  const open = files.find(({ path }) => path === wanted) ?? files[0];
  return (
    <>
      <FileList
        files={files.map(({ path, added, removed }) => ({
          path,
          outcome:
            added === undefined || removed === undefined ? "" : <Counts added={added} removed={removed} />,
        }))}
        open={open?.path}
        show={show}
      />
      {open && (
        <div class="review" key={open.path} onFocusIn={() => show(open.path)}>
          <ComparedFile
            session={session}
            path={open.path}
            name={`${start} ${head} ${open.path}`}
            read={async () => {
              // `from` is set for a file that had another path at the start; otherwise both sides
              // use `path`. For old.ts renamed to new.ts, old.ts is read at `start` and new.ts at
              // `head`. Added and deleted files get "" for the side that doesn't exist, without a
              // request.
              const { status, path, from = path } = open;
              const [before, after] = await Promise.all([
                status === "added" ? "" : textAt(host, cwd, start, from),
                status === "deleted" ? "" : textAt(host, cwd, head, path),
              ]);
              // Compares with undefined because "" is a valid text here, as for an added file.
              return before === undefined || after === undefined ? null : { path, before, after };
            }}
            reason={texts.notCompared()}
          />
        </div>
      )}
    </>
  );
}

/** Each file as it was before the agent's first edit, compared with its present content. */
function OfSession({ session, place }: { session: Session; place: Place }) {
  const { host } = useWorkbench();
  const [wanted, show] = useState<string>();
  const root = place.repoRoot;
  const files = editedFiles(session, place);
  // Sorted by path, so the list keeps its order however the agent's edits arrive.
  const paths = [...files.keys()].sort();
  const open = paths.find((path) => path === wanted) ?? paths[0];
  if (open === undefined) return <p class="panel-empty">{texts.noFiles()}</p>;
  // The number of steps is part of the `name` below, so that name changes with each further edit
  // to the file.
  const steps = files.get(open) ?? [];
  return (
    <>
      <FileList files={paths.map((path) => ({ path, outcome: "" }))} open={open} show={show} />
      <div class="review" key={open} onFocusIn={() => show(open)}>
        <ComparedFile
          session={session}
          path={open}
          name={`${steps.length} ${open}`}
          read={async () => {
            // This `place` hides the outer one: it locates the single open file, and its fields go
            // into the request along with a copy of the steps.
            const place = comparedFile(session.folder.value, root, open);
            const { file } = await host.request("app/files/review", { ...place, steps: [...steps] });
            return file ? { path: place.path, ...file } : null;
          }}
        />
      </div>
    </>
  );
}
