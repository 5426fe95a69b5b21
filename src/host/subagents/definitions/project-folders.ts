import { lstatSync, realpathSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { isByOthers } from "../../files/others-files.ts";

interface ProjectDirectories {
  cwd: string;
  /** Null outside of a repository. */
  repoRoot: string | null;
  /** The folders that may hold subagents, the working folder first. */
  directories: string[];
}

/** The folders in which a project may keep subagents. */
export function subagentProjectDirectories(folder: string): ProjectDirectories {
  if (folder.trim() === "") {
    throw new Error(
      t(
        "É necessário um diretório de trabalho para descobrir subagentes.",
        "A working directory is required to discover subagents.",
      ),
    );
  }
  const cwd = realpathSync(resolve(folder));
  if (!lstatSync(cwd).isDirectory()) {
    throw new Error(
      t(
        "O caminho de trabalho do subagente não é um diretório.",
        "The subagent working directory is not a directory.",
      ),
    );
  }
  return { cwd, ...foldersUpToRepository(cwd) };
}

/** The folder and its parents up to the repository's root; outside of a repository only the folder. */
export function foldersUpToRepository(folder: string): Pick<ProjectDirectories, "repoRoot" | "directories"> {
  const directories: string[] = [];
  const none = { repoRoot: null, directories: [folder] };
  for (let directory = folder; ; directory = dirname(directory)) {
    directories.push(directory);
    const marker = join(directory, ".git");
    const status = lstatSync(marker, { throwIfNoEntry: false });
    if (status?.isDirectory() || status?.isFile()) {
      return isByOthers(marker, folder) ? none : { repoRoot: directory, directories };
    }
    if (dirname(directory) === directory) return none;
  }
}
