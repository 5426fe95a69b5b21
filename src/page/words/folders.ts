import { computed, signal } from "@preact/signals";
import { fileLabel } from "../../shared/activity-texts/tool-texts.ts";
import { CLOUD_FOLDER } from "../../shared/places/place.ts";
import { type RemoteWorkspace, targetLabel } from "../../shared/remote/remote-workspace.ts";
import { isProjectless } from "../../shared/sessions/projectless-folder.ts";
import { isRemoteCwd } from "../../shared/sessions/remote-target.ts";
import { shellCopy, text } from "../language.ts";

// The folders of other hosts, which sessions only know by an id. Components that read a name are rendered again when
// it is known.
const remoteFolders = signal<ReadonlyMap<string, RemoteWorkspace>>(new Map());

export function nameRemoteFolders(workspaces: readonly RemoteWorkspace[]): void {
  remoteFolders.value = new Map(workspaces.map((workspace) => [workspace.cwd, workspace]));
}

// The folders of this machine that the person uses.
const usedFolders = signal<readonly string[]>([]);

export function tellFoldersApart(folders: readonly string[]): void {
  const used = [...new Set(folders)].toSorted();
  if (used.join("\n") !== usedFolders.peek().join("\n")) usedFolders.value = used;
}

/** The ends of a path, the shortest first: "src", "ios/src", "apps/ios/src". */
const endsOf = (folder: string) => {
  const parts = folder.split(/[/\\]/).filter(Boolean);
  return parts.map((_, index) => parts.slice(-index - 1).join("/"));
};

/** Longer names for folders whose own name others have too, as often in a repository with several programs. */
const longerNames = computed(() => {
  const folders = usedFolders.value.map((folder) => ({ folder, ends: endsOf(folder) }));
  const uses = new Map<string, number>();
  for (const end of folders.flatMap(({ ends }) => ends)) uses.set(end, (uses.get(end) ?? 0) + 1);
  return new Map(
    folders.flatMap(({ folder, ends }) => {
      const own = ends.find((end) => uses.get(end) === 1);
      return own === undefined || own === ends[0] ? [] : [[folder, own]];
    }),
  );
});

/** The name of a session's folder. */
export function folderName(folder: string): string {
  if (folder === "" || isProjectless(folder)) return shellCopy.noProject();
  if (folder === CLOUD_FOLDER) return text("Nuvem", "Cloud");
  if (!isRemoteCwd(folder)) return longerNames.value.get(folder) ?? fileLabel(folder);
  const workspace = remoteFolders.value.get(folder);
  if (!workspace) return text("Host esquecido", "Forgotten host");
  // Folders on this machine may have the same name, and the person has to see where a command will run.
  const [name, host] = [remoteFolderName(workspace), targetLabel(workspace.target)];
  return name === host ? host : `${name} · ${host}`;
}

/** The last part of the path; for a home folder or a whole disk, the host's name. */
export function remoteFolderName({ root, target }: Pick<RemoteWorkspace, "root" | "target">): string {
  const name = fileLabel(root.replace(/\/+$/, ""));
  return name === "" || name === "~" ? targetLabel(target) : name;
}

/** The folder's path on its own machine. */
export const folderPath = (folder: string) => remoteFolders.value.get(folder)?.root ?? folder;
