import { batch, computed, effect, type ReadonlySignal, type Signal, signal } from "@preact/signals";
import type { CommitChange, CommitScope, CommitSelectionItem } from "../../../shared/git/commit-selection.ts";
import type { RepoCommit } from "../../../shared/git/repo-review.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Host } from "../../host/bridge.ts";
import type { Session } from "../../store/session/session.ts";
import { pullRequestOf } from "./pull-request/pull-request-state.ts";
import { editedFiles } from "./session-edits.ts";

/** What the person is about to commit in one session's folder. It outlives the panel. */
export interface Changes {
  readonly scope: ReadonlySignal<CommitScope | null>;
  /** Why the changes can't be shown. */
  readonly problem: ReadonlySignal<string>;
  readonly lines: ReadonlySignal<ReadonlyMap<string, LineCounts>>;
  readonly standing: ReadonlySignal<Standing>;
  /** Another one after each commit, push and switch of the branch. */
  readonly tip: ReadonlySignal<string>;
  readonly selection: ReadonlySignal<readonly CommitSelectionItem[]>;
  readonly message: Signal<string>;
  read(): Promise<void>;
  pick(paths: readonly string[], isPicked: boolean): void;
  /** The staged version in place of the one on disk, where there are both. */
  chooseVersion(path: string, source: CommitSelectionItem["source"]): void;
  versionOf(change: CommitChange): CommitSelectionItem["source"];
}

interface LineCounts {
  added: number;
  removed: number;
}

/** How the branch stands to the one that it left. */
interface Standing {
  base: string;
  /** Newest first. */
  ahead: readonly RepoCommit[];
  /** The last commit that both have: what came from there is not of this branch. */
  start: string;
}

/** As long as nobody has told which one it is. */
const MAIN_BRANCHES = ["main", "master"];
const NOWHERE: Standing = { base: "", ahead: [], start: "" };

const known = new WeakMap<Session, Changes>();

export function changesOf(host: Host, session: Session): Changes {
  const changes = known.get(session) ?? createChanges(host, session);
  known.set(session, changes);
  return changes;
}

export function createChanges(host: Host, session: Session): Changes {
  const scope = signal<CommitScope | null>(null);
  const problem = signal("");
  const lines = signal<ReadonlyMap<string, LineCounts>>(new Map());
  const standing = signal(NOWHERE);
  const decided = signal<ReadonlyMap<string, boolean>>(new Map());
  const versions = signal<ReadonlyMap<string, CommitSelectionItem["source"]>>(new Map());
  let reading: Promise<void> | undefined;
  let isWantedAgain = false;

  const versionOf = ({ path, staged, unstaged, untracked }: CommitChange) => {
    if (!staged) return "workingTree";
    return unstaged || untracked ? (versions.value.get(path) ?? "workingTree") : "staged";
  };
  const suggested = computed(() => {
    const paths = scope.value?.changes.map(({ path }) => path) ?? [];
    const edited = editedFiles(session, scope.value);
    const own = paths.filter((path) => edited.has(path));
    // Without a hint what belongs to this session, everything does.
    return new Set(own.length > 0 ? own : paths);
  });

  const defaultBranch = computed(() => {
    const found = pullRequestOf(host, session).found.value;
    return found?.available ? found.defaultBranch : undefined;
  });

  const readOnce = async () => {
    const dir = session.folder.peek();
    try {
      const [now, { changes }] = await Promise.all([
        host.request("app/git/inspect", { dir }),
        host.request("git/changes", { cwd: dir, range: "HEAD" }),
      ]);
      batch(() => {
        // Whoever looks at the same state again draws nothing anew.
        if (JSON.stringify(now) !== JSON.stringify(scope.peek())) scope.value = now;
        problem.value = "";
        lines.value = new Map(
          changes.flatMap(({ path, added, removed }) =>
            added === undefined || removed === undefined ? [] : [[path, { added, removed }]],
          ),
        );
      });
      const next = await readStanding(host, dir, now, defaultBranch.peek());
      if (JSON.stringify(next) !== JSON.stringify(standing.peek())) standing.value = next;
    } catch (error) {
      problem.value = errorMessage(error);
    }
  };
  const read = () => {
    isWantedAgain = reading !== undefined;
    reading ??= readOnce().finally(() => {
      reading = undefined;
      if (isWantedAgain) void read();
    });
    return reading;
  };
  effect(() => {
    if (defaultBranch.value !== undefined) void read();
  });

  return {
    scope,
    problem,
    lines,
    standing,
    tip: computed(() => [scope.value?.branch, scope.value?.head, scope.value?.isPublished].join(" ")),
    message: signal(""),
    selection: computed(() =>
      (scope.value?.changes ?? [])
        .filter(({ path }) => decided.value.get(path) ?? suggested.value.has(path))
        .map((change) => ({ path: change.path, source: versionOf(change) })),
    ),
    read,
    pick(paths, isPicked) {
      decided.value = new Map([...decided.value, ...paths.map((path) => [path, isPicked] as const)]);
    },
    chooseVersion(path, source) {
      versions.value = new Map([...versions.value, [path, source]]);
    },
    versionOf,
  };
}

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
  const [{ commits: ahead }, { commits: all }] = await Promise.all([
    host.request("git/commits", { cwd, range: `refs/heads/${base}..HEAD` }),
    host.request("git/commits", { cwd, range: "HEAD" }),
  ]);
  const own = new Set(ahead.map(({ sha }) => sha));
  const start = all.find(({ sha }) => !own.has(sha))?.sha ?? `${ahead.at(-1)?.sha}^`;
  return { base, ahead, start };
}
