import { batch, type ReadonlySignal, signal } from "@preact/signals";
import type { RepoInfo } from "../../../shared/git/repo-info.ts";
import { isElsewhere } from "../../../shared/places/place.ts";
import { isProjectless } from "../../../shared/sessions/projectless-folder.ts";
import type { Host } from "../../host/bridge.ts";
import type { Session } from "../session/session.ts";
import { hasContent } from "../writing/writing.ts";

/** The project folders that the person uses. */
export interface Projects {
  /** Most recently used first, without folders that the host made for single sessions. */
  readonly recent: ReadonlySignal<readonly string[]>;
  /** The project to which a folder belongs: itself, or for a working copy the folder it was made from. */
  projectOf(folder: string): string;
  /** Finds out which of these folders are working copies; each is only examined once. */
  findCopies(folders: readonly string[]): Promise<void>;
  readonly repositories: ReadonlySignal<ReadonlyMap<string, RepoInfo>>;
  read(): Promise<void>;
  /** Reads a folder's branch, and whether it contains changes; with `isBrief` only if that isn't known yet. */
  look(folder: string, isBrief?: boolean): Promise<void>;
  /** Sets the folder of a new session; "" for none. One that has begun meanwhile stays where it works. */
  choose(session: Session, folder: string): void;
  /** Opens the system's folder dialog; null when it was cancelled. */
  pick(): Promise<string | null>;
  /**
   * Suggests a folder for a new session until one is chosen: that of the session from which it was opened, else the
   * last one used.
   */
  suggest(session: Session): void;
  /** False while the folders are still being read, and one of them may be suggested. */
  isDecided(session: Session): boolean;
  /**
   * Makes the next new session begin in the folder of the visible one, unless a text for another folder is already
   * written.
   */
  stayWith(inSight: Session, next: Session): void;
  /** Fixes the folder of a new session, even if it is sent before the folders have been read. */
  settle(session: Session): Promise<void>;
}

export function createProjects(host: Host): Projects {
  const recent = signal<readonly string[]>([]);
  const isKnown = signal(false);
  /** Working copies, each with its project's folder. */
  const copies = signal<ReadonlyMap<string, string>>(new Map());
  const projectOf = (folder: string) => copies.value.get(folder) ?? folder;
  const repositories = signal<ReadonlyMap<string, RepoInfo>>(new Map());
  let firstRead: Promise<unknown> | undefined;

  const asked = new Set<string>();
  const askForCopies = async (dirs: string[]) => {
    const { worktrees, checkouts = [] } = await host.request("app/git/worktrees", { dirs });
    const found = worktrees.map((folder, index) => [folder, checkouts[index] ?? folder] as const);
    if (found.some(([folder]) => !copies.peek().has(folder))) {
      copies.value = new Map([...copies.peek(), ...found]);
    }
    return worktrees;
  };
  const readFolders = async () => {
    const { dirs } = await host.request("workspace/recents");
    const worktrees = await askForCopies(dirs);
    batch(() => {
      recent.value = dirs.filter((folder) => !worktrees.includes(folder) && !isProjectless(folder));
      isKnown.value = true;
    });
  };
  const near = signal("");
  const suggest = (session: Session) => {
    // What is written for a folder stays there.
    const isWritten = session.folder.peek() !== "" && hasContent(session.writing.peek());
    if (session.isPlaced || isWritten) return;
    const isKnown = isElsewhere(near.value) || recent.value.includes(near.value);
    session.folder.value = isKnown ? near.value : (recent.value[0] ?? "");
  };
  const moveToFront = (folder: string) => {
    recent.value = [folder, ...recent.peek().filter((other) => other !== folder)];
  };

  const look = async (folder: string, isBrief = false) => {
    const params = { cwd: folder, isBrief: isBrief && repositories.peek().has(folder) };
    const { repo } = await host.request("git/info", params).catch(() => ({ repo: undefined }));
    const known = new Map(repositories.peek());
    const isDirty = known.get(folder)?.isDirty === true;
    if (repo) known.set(folder, params.isBrief ? { ...repo, isDirty } : repo);
    else known.delete(folder);
    repositories.value = known;
  };

  const pick = async () => {
    const { path } = await host.request("workspace/pickFolder");
    if (!path) return null;
    moveToFront(path);
    return path;
  };

  /** Branches may change outside of the workbench. These are read without starting git. */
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
    projectOf,
    async findCopies(folders) {
      const isNew = (folder: string) => !asked.has(folder) && !isElsewhere(folder) && !isProjectless(folder);
      const dirs = [...new Set(folders)].filter(isNew);
      for (const folder of dirs) asked.add(folder);
      if (dirs.length > 0) await askForCopies(dirs);
    },
    repositories,
    look,
    async read() {
      const reading = readFolders();
      firstRead ??= reading.catch(() => undefined);
      await reading;
      await lookWhereMoved();
    },
    choose(session, folder) {
      if (session.turns.peek().length > 0) return;
      session.isPlaced = true;
      session.folder.value = folder;
    },
    pick,
    suggest,
    isDecided: ({ folder, isPlaced }) => isKnown.value || isPlaced || folder.value !== "",
    stayWith(inSight, next) {
      if (inSight.id.peek() !== null && !hasContent(next.writing.peek()))
        near.value = projectOf(inSight.folder.peek());
    },
    async settle(session) {
      await firstRead;
      if (!session.folder.peek()) suggest(session);
      session.isPlaced = true;
      near.value = "";
      const folder = session.folder.peek();
      if (folder && !isElsewhere(folder)) moveToFront(folder);
    },
  };
}
