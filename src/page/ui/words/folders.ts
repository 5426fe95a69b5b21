import { signal } from "@preact/signals";
import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import { type RemoteWorkspace, targetLabel } from "../../../shared/remote/remote-workspace.ts";
import { isProjectless } from "../../../shared/sessions/projectless-folder.ts";
import { isRemoteCwd } from "../../../shared/sessions/remote-target.ts";
import { fileLabel } from "../../../shared/shell-texts/tool-texts.ts";
import { shellCopy, text } from "../text.ts";

// Sessions know a folder of another host by a number only. Whoever reads a name is drawn again when it is known.
const remoteFolders = signal<ReadonlyMap<string, RemoteWorkspace>>(new Map());

export function nameRemoteFolders(workspaces: readonly RemoteWorkspace[]): void {
  remoteFolders.value = new Map(workspaces.map((workspace) => [workspace.cwd, workspace]));
}

/** A session's folder by its name. */
export function folderName(folder: string): string {
  if (folder === "" || isProjectless(folder)) return shellCopy.noProject();
  if (folder === CLOUD_FOLDER) return text("Nuvem", "Cloud");
  if (!isRemoteCwd(folder)) return fileLabel(folder);
  const workspace = remoteFolders.value.get(folder);
  if (!workspace) return text("Host esquecido", "Forgotten host");
  // Folders here have the same names: whoever allows a command must see on which machine it runs.
  const [name, host] = [remoteFolderName(workspace), targetLabel(workspace.target)];
  return name === host ? host : `${name} · ${host}`;
}

/** The last name of its path; for a home or a whole disk the host itself. */
export function remoteFolderName({ root, target }: Pick<RemoteWorkspace, "root" | "target">): string {
  const name = fileLabel(root.replace(/\/+$/, ""));
  return name === "" || name === "~" ? targetLabel(target) : name;
}

/** Where a folder lies, on whatever machine. */
export const folderPath = (folder: string) => remoteFolders.value.get(folder)?.root ?? folder;
