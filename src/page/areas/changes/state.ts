import { batch, computed, effect, type ReadonlySignal, type Signal, signal } from "@preact/signals";
import type { CommitChange, CommitScope, CommitSelectionItem } from "../../../shared/git/commit-selection.ts";
import type { RepoChange, RepoCommit } from "../../../shared/git/repo-review.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, str } from "../../../shared/text/json-values.ts";
import type { Host } from "../../host/bridge.ts";
import { keepBeside } from "../../store/kept/keep-beside.ts";
import type { KeptDrafts } from "../../store/kept/kept-drafts.ts";
import { onePer } from "../../store/one-per.ts";
import { repeatedRead } from "../../store/repeated-read.ts";
import type { Session } from "../../store/session/session.ts";
import { NOTHING_WRITTEN } from "../../store/writing/writing.ts";
import { pullRequestOf } from "./pull-request/pull-request-state.ts";
import { editedFiles } from "./session-edits.ts";
import { texts } from "./texts.ts";

/** The state of the commit that the person prepares in a session's folder. It is kept when the panel closes. */
export interface Changes {
  readonly scope: ReadonlySignal<CommitScope | null>;
  /** Why the changes can't be shown. */
  readonly problem: ReadonlySignal<string>;
  readonly lines: ReadonlySignal<ReadonlyMap<string, LineCounts>>;
  readonly standing: ReadonlySignal<Standing>;
  /** Changes with each commit, push and switch of the branch. */
  readonly tip: ReadonlySignal<string>;
  readonly selection: ReadonlySignal<readonly CommitSelectionItem[]>;
  readonly message: Signal<string>;
  /** The message of the commit that was asked for last, until its outcome is known. */
  readonly sent: Signal<string>;
  readonly asked: ReadonlySignal<Asked | null>;
  /** Runs a step; `work` returns the message about its result. */
  ask(step: Step, work: () => Promise<string>): Promise<void>;
  read(): Promise<void>;
  /** Follows git's changes in the folder until the returned function is called. */
  watch(): () => void;
  pick(paths: readonly string[], isPicked: boolean): void;
  /** Chooses between the staged version and the one on disk, if there are both. */
  chooseVersion(path: string, source: CommitSelectionItem["source"]): void;
  versionOf(change: CommitChange): CommitSelectionItem["source"];
}

type Step = "write" | "commit" | "push";

/** The last step that the person started, running or ended. */
interface Asked {
  step: Step;
  isBusy: boolean;
  done?: string;
  problem?: string;
}

interface LineCounts {
  added: number;
  removed: number;
}

/** The branch compared with its base branch. */
interface Standing {
  base: string;
  /** Newest first. */
  ahead: readonly RepoCommit[];
  /** The last commit that both branches have. Everything up to it doesn't belong to this branch. */
  start: string;
  /**
   * The server's base lacks something of this branch. So it is when the person committed to the base, couldn't push
   * there, and took the commits to this branch: here the base still has them too.
   */
  hasNews: boolean;
}

/** Used until the default branch is known. */
const MAIN_BRANCHES = ["main", "master"];
const NOWHERE: Standing = { base: "", ahead: [], start: "", hasNews: false };

export const changesOf = onePer(createChanges, (_host, session) => session);

interface BegunCommit extends Pick<Changes, "message" | "sent"> {
  /** The files that the person has included or excluded. */
  decided: Signal<ReadonlyMap<string, boolean>>;
  /** The last commit at the time of the last read. */
  head: Signal<string>;
}

/** Kept when the window closes, like all unsent text. */
function begunCommit({ id }: Session, drafts: KeptDrafts): BegunCommit {
  const keyOf = (sessionId: string | null) => `commit ${sessionId ?? ""}`;
  const { text, form } = drafts.draftOf(keyOf(id.peek()));
  const message = signal(text);
  const head = signal(str(form?.head));
  const sent = signal(str(form?.sent));
  const decided = signal<ReadonlyMap<string, boolean>>(
    new Map((asArray(form?.decided) ?? []).map(readDecided)),
  );
  keepBeside(drafts, id, keyOf, () => {
    const isBegun = message.value !== "" || decided.value.size > 0;
    return {
      ...{ ...NOTHING_WRITTEN, text: message.value },
      ...(isBegun && { form: { head: head.value, sent: sent.value, decided: [...decided.value] } }),
    };
  });
  return { message, sent, decided, head };
}

function readDecided(value: unknown): [path: string, isPicked: boolean] {
  const [path, isPicked] = asArray(value) ?? [];
  return [str(path), isPicked === true];
}

/** The subject line that git makes of a message. */
const subjectOf = (message: string) =>
  message
    .trim()
    .split(/\n\s*\n/)[0]
    ?.replaceAll(/\s*\n\s*/g, " ");

export function createChanges(host: Host, session: Session, drafts: KeptDrafts): Changes {
  const { message, sent, decided, head } = begunCommit(session, drafts);
  const scope = signal<CommitScope | null>(null);
  const problem = signal("");
  const compared = signal<readonly RepoChange[]>([]);
  const lines = computed(
    () =>
      new Map(
        compared.value.flatMap(({ path, added, removed }) =>
          added === undefined || removed === undefined ? [] : [[path, { added, removed }]],
        ),
      ),
  );
  const standing = signal(NOWHERE);
  const asked = signal<Asked | null>(null);
  const versions = signal<ReadonlyMap<string, CommitSelectionItem["source"]>>(new Map());
  const tip = computed(() => [scope.value?.branch, scope.value?.head, scope.value?.isPublished].join(" "));
  let watchers = 0;

  const versionOf = ({ path, staged, unstaged, untracked }: CommitChange) => {
    if (!staged) return "workingTree";
    return unstaged || untracked ? (versions.value.get(path) ?? "workingTree") : "staged";
  };
  const changed = signal<readonly string[]>([]);
  let changedAsOf = "";
  /** Only the host knows what the session's subagents and commands have changed. */
  const readChanged = async ({ snapshot }: CommitScope) => {
    const sessionId = session.id.peek();
    const asOf = [sessionId, session.status.peek(), session.turns.peek().length, snapshot].join(" ");
    if (!sessionId || asOf === changedAsOf) return changed.peek();
    try {
      const { files } = await host.request("checkpoint/changed", { sessionId });
      changedAsOf = asOf;
      return files;
    } catch {
      // An earlier version on a remote host can't tell: then the edits in the conversation count.
      return changed.peek();
    }
  };
  // One text, which stays the same while the agent goes on with the same files.
  const changedHere = computed(() =>
    [...editedFiles(session, scope.value).keys(), ...changed.value].join("\0"),
  );
  const suggested = computed(() => {
    const paths = scope.value?.changes.map(({ path }) => path) ?? [];
    const own = new Set(changedHere.value.split("\0"));
    // A session that has changed nothing was opened to commit what is there.
    return new Set(changedHere.value === "" ? paths : paths.filter((path) => own.has(path)));
  });

  const selection = computed(() =>
    (scope.value?.changes ?? [])
      .filter(({ path }) => decided.value.get(path) ?? suggested.value.has(path))
      .map((change) => ({ path: change.path, source: versionOf(change) })),
  );
  const pick = (paths: readonly string[], isPicked: boolean) => {
    decided.value = new Map([...decided.peek(), ...paths.map((path) => [path, isPicked] as const)]);
  };
  const hasMessage = computed(() => message.value !== "");
  // The person writes the message for what is included then: it stays so when the session changes its first files.
  effect(() => {
    const included = selection.peek().map(({ path }) => path);
    if (hasMessage.value) pick(included, true);
  });

  const defaultBranch = computed(() => {
    const found = pullRequestOf(host, session).found.value;
    return found?.available ? found.defaultBranch : undefined;
  });

  /**
   * Clears the message if its commit was made after all: while the window was closed, or on a host whose answer was
   * lost with the connection.
   */
  const forgetCommitted = async (cwd: string, now: CommitScope) => {
    const isAnother = head.peek() !== "" && now.head !== null && now.head !== head.peek();
    if (isAnother && message.peek() !== "" && message.peek() === sent.peek()) {
      const [last] = (await host.request("git/commits", { cwd, range: "HEAD", limit: 1 })).commits;
      if (last && last.subject === subjectOf(message.peek())) {
        message.value = "";
        sent.value = "";
        const { step, problem } = asked.peek() ?? {};
        if (step === "commit" && problem) {
          asked.value = { step, isBusy: false, done: texts.committed(last.sha.slice(0, 7)) };
        }
      }
    }
    head.value = now.head ?? "";
  };
  /** Tells of a commit that failed while nobody was there to hear why: the window was closed meanwhile. */
  const tellUnmade = (now: CommitScope, headBefore: string) => {
    const isLost = sent.peek() !== "" && asked.peek() === null && !now.isCommitting;
    if (!isLost) return;
    sent.value = "";
    // A new commit may be the one that was asked for, with a message that a hook has changed.
    if ((now.head ?? "") !== headBefore) return;
    asked.value = { step: "commit", isBusy: false, problem: texts.notCommitted() };
  };

  const read = repeatedRead(async () => {
    const dir = session.folder.peek();
    const tipBefore = tip.peek();
    const branchBefore = scope.peek()?.branch;
    try {
      const [now, { changes }] = await Promise.all([
        host.request("app/git/inspect", { dir }),
        host.request("git/changes", { cwd: dir, range: "HEAD" }),
      ]);
      // While a commit's hooks run, the host doesn't answer this, and the person may want to stop that commit.
      const own = now.isCommitting ? changed.peek() : await readChanged(now);
      batch(() => {
        changed.value = own;
        takeChanged(scope, now, withoutFiles);
        problem.value = "";
        const paths = new Set(now.changes.map(({ path }) => path));
        const open = [...decided.peek()].filter(([path]) => paths.has(path));
        if (open.length < decided.peek().size) decided.value = new Map(open);
        // While a commit runs, its hooks may hide the changes that aren't part of it.
        if (now.isCommitting) return;
        takeChanged(compared, changes);
      });
      const headBefore = head.peek();
      await forgetCommitted(dir, now);
      // What failed is over, for example because the person has pushed from a terminal. What was done is told of its
      // own branch only.
      const { problem: failed, done } = asked.peek() ?? {};
      if ((failed && tip.peek() !== tipBefore) || (done && now.branch !== branchBefore)) asked.value = null;
      tellUnmade(now, headBefore);
      takeChanged(standing, await readStanding(host, dir, now, defaultBranch.peek()));
    } catch (error) {
      problem.value = errorMessage(error);
    }
  });
  effect(() => {
    if (defaultBranch.value !== undefined) void read();
  });
  host.onShellEvent((event) => {
    const isHere = event.kind === "repository-changed" && event.repoRoot === scope.peek()?.repoRoot;
    if (isHere && watchers > 0) void read();
  });

  return {
    scope,
    problem,
    lines,
    standing,
    tip,
    message,
    sent,
    asked,
    async ask(step, work) {
      asked.value = { step, isBusy: true };
      try {
        asked.value = { step, isBusy: false, done: await work() };
      } catch (error) {
        asked.value = { step, isBusy: false, problem: errorMessage(error) };
      }
    },
    selection,
    read,
    watch() {
      watchers++;
      return () => {
        watchers--;
        // The person has seen the result by now.
        if (asked.peek()?.isBusy === false) asked.value = null;
      };
    },
    pick,
    chooseVersion(path, source) {
      versions.value = new Map([...versions.value, [path, source]]);
    },
    versionOf,
  };
}

/** What is read again and again must not render anything again while it stays the same. */
function takeChanged<T>(known: Signal<T>, read: T, essence: (value: T) => unknown = (value) => value): void {
  if (JSON.stringify(essence(read)) !== JSON.stringify(essence(known.peek()))) known.value = read;
}

/** The snapshot changes with the files, of which there may be tens of thousands. */
const withoutFiles = (scope: CommitScope | null) => scope && { ...scope, changes: [] };

async function readStanding(
  host: Host,
  cwd: string,
  { branch, head }: CommitScope,
  defaultBranch = "",
): Promise<Standing> {
  if (branch === "" || head === null) return NOWHERE;
  const { branches } = await host.request("git/branches", { cwd });
  const base = [defaultBranch, ...MAIN_BRANCHES].find((name) => branches.includes(name));
  if (!base || base === branch) return NOWHERE;
  const [{ commits: ahead }, { commits: all }, { commits: news }] = await Promise.all([
    // The person may not have pulled the base for weeks: what was fetched of it isn't this branch's work either.
    host.request("git/commits", { cwd, range: `refs/heads/${base}..HEAD`, published: base }),
    host.request("git/commits", { cwd, range: "HEAD" }),
    host.request("git/commits", { cwd, range: "HEAD", published: base, limit: 1 }),
  ]);
  const own = new Set(ahead.map(({ sha }) => sha));
  const start = all.find(({ sha }) => !own.has(sha))?.sha ?? `${ahead.at(-1)?.sha}^`;
  return { base, ahead, start, hasNews: news.length > 0 };
}
