import { existsSync } from "node:fs";
import { isProjectless } from "../../shared/sessions/projectless-folder.ts";
import { asArray, asString } from "../../shared/text/json-values.ts";
import { onAnsweringDrives } from "../files/silent-drives.ts";
import { readJson, withJsonFileLock, writeJson } from "../state/json-file.ts";
import { recentDirsFile } from "../state/state-directory.ts";
import { readRegistry } from "./registry-store.ts";

const MAX_STORED = 15;
const MAX_LISTED = 10;

/** Puts a folder first in the list of recent folders; answers whether the list was stored. */
export function recordRecentDir(folder: string): boolean {
  const latest = folder;
  // The internal folder of a session without a project means nothing to a person.
  if (latest.trim() === "" || isProjectless(latest)) return false;
  const file = recentDirsFile();
  const record = () => {
    const others = storedFolders(file).filter((other) => other !== latest);
    return writeJson(file, [latest, ...others].slice(0, MAX_STORED));
  };
  try {
    return withJsonFileLock(file, record);
  } catch {
    // The lock is in use; the list is updated with the next folder.
    return false;
  }
}

/** The recent folders that still exist, the latest first. As long as none is recorded, those of the sessions. */
export async function listRecentDirs(): Promise<string[]> {
  const stored = storedFolders(recentDirsFile());
  const folders = stored.length > 0 ? stored : foldersOfSessions();
  const reachable = await onAnsweringDrives(folders);
  return reachable.filter((folder) => existsSync(folder) && !isProjectless(folder)).slice(0, MAX_LISTED);
}

function storedFolders(file: string): string[] {
  return (asArray(readJson(file)) ?? []).flatMap((folder) => asString(folder) ?? []);
}

function foldersOfSessions(): string[] {
  const latestFirst = [...readRegistry().values()].sort((left, right) => right.updatedAt - left.updatedAt);
  return [...new Set(latestFirst.map(({ cwd }) => cwd))].filter((folder) => !isProjectless(folder));
}
