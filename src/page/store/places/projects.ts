import { type ReadonlySignal, signal } from "@preact/signals";
import type { RepoInfo } from "../../../shared/git/repo-info.ts";
import { isElsewhere } from "../../../shared/places/place.ts";
import { isProjectless } from "../../../shared/sessions/projectless-folder.ts";
import type { Host } from "../../host/bridge.ts";
import type { Session } from "../session/session.ts";
import { hasContent } from "../writing/writing.ts";

/** The folders that the person works in. */
export interface Projects {
  /** Last used first; copies and folders that the host made for single sessions are left out. */
  readonly recent: ReadonlySignal<readonly string[]>;
  readonly repositories: ReadonlySignal<ReadonlyMap<string, RepoInfo>>;
  read(): Promise<void>;
  /** Reads a folder's branch and whether something in it has changed. */
  look(folder: string): Promise<void>;
  /** The folder of a new session; "" is none. */
  choose(session: Session, folder: string): void;
  /** Lets the person pick one on disk; answers null when they did not. */
  pick(): Promise<string | null>;
  /** Until somebody has chosen, a new session begins beside the one it was asked for from, else where the last one did. */
  suggest(session: Session): void;
  /** The next new session begins where this one works, unless something is written for another folder already. */
  stayWith(inSight: Session, next: Session): void;
  /** Settles where a new session begins, also when it is sent before the folders are known. */
  settle(session: Session): Promise<void>;
}

export function createProjects(host: Host): Projects {
  const recent = signal<readonly string[]>([]);
  const repositories = signal<ReadonlyMap<string, RepoInfo>>(new Map());
  const decided = new WeakSet<Session>();
  let firstRead: Promise<unknown> | undefined;

  const readFolders = async () => {
    const { dirs } = await host.request("workspace/recents");
    const { worktrees } = await host.request("app/git/worktrees", { dirs });
    recent.value = dirs.filter((folder) => !worktrees.includes(folder) && !isProjectless(folder));
  };
  const near = signal("");
  const suggest = (session: Session) => {
    if (decided.has(session)) return;
    session.folder.value = recent.value.find((folder) => folder === near.value) ?? recent.value[0] ?? "";
  };
  const moveToFront = (folder: string) => {
    recent.value = [folder, ...recent.peek().filter((other) => other !== folder)];
  };

  const look = async (folder: string) => {
    const { repo } = await host.request("git/info", { cwd: folder }).catch(() => ({ repo: undefined }));
    const known = new Map(repositories.peek());
    if (repo) known.set(folder, repo);
    else known.delete(folder);
    repositories.value = known;
  };

  let picking: Promise<string | null> | undefined;
  const pickOnce = async () => {
    const { path } = await host.request("workspace/pickFolder");
    if (!path) return null;
    moveToFront(path);
    return path;
  };

  /** Somebody may have changed a branch elsewhere; to see that, nobody has to start git. */
  const lookWhereMoved = async () => {
    const known = [...repositories.peek()].filter(([folder]) => !isElsewhere(folder));
    const { branches } = await host.request("app/git/branches", { dirs: known.map(([folder]) => folder) });
    const moved = known.filter(([, repo], index) => {
      return branches[index] !== (repo.isDetached ? "" : repo.currentBranch);
    });
    await Promise.all(moved.map(([folder]) => look(folder)));
  };

  return {
    recent,
    repositories,
    look,
    async read() {
      const reading = readFolders();
      firstRead ??= reading.catch(() => undefined);
      await reading;
      await lookWhereMoved();
    },
    choose(session, folder) {
      decided.add(session);
      session.folder.value = folder;
    },
    pick() {
      // A second click opens no second dialog.
      picking ??= pickOnce().finally(() => {
        picking = undefined;
      });
      return picking;
    },
    suggest,
    stayWith(inSight, next) {
      if (inSight.id.peek() !== null && !hasContent(next.writing.peek())) near.value = inSight.folder.peek();
    },
    async settle(session) {
      await firstRead;
      if (!session.folder.peek()) suggest(session);
      decided.add(session);
      near.value = "";
      const folder = session.folder.peek();
      if (folder && !isElsewhere(folder)) moveToFront(folder);
    },
  };
}
