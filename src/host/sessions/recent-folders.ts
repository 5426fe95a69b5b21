import { existsSync } from "node:fs";
import { isProjectless } from "../../shared/sessions/projectless-folder.ts";
import { asArray, asString } from "../../shared/text/json-values.ts";
import { onAnsweringDrives } from "../files/silent-drives.ts";
import { readJson, withJsonFileLock, writeJson } from "../state/json-file.ts";
import { recentDirsFile } from "../state/state-directory.ts";
import { readRegistry } from "./registry-store.ts";

const MAX_STORED = 15;
const MAX_LISTED = 10;

/** Puts a folder at the head of the list of folders used last; answers whether the list was stored. */
export function recordRecentDir(folder: string): boolean {
  const latest = folder;
  // The folder of a session without a project says nothing to a person.
  if (latest.trim() === "" || isProjectless(latest)) return false;
  const file = recentDirsFile();
  const record = () => {
    const others = storedFolders(file).filter((other) => other !== latest);
    return writeJson(file, [latest, ...others].slice(0, MAX_STORED));
  };
  try {
    return withJsonFileLock(file, record);
  } catch {
    // Somebody holds the lock: the next folder gets its chance.
    return false;
  }
}

/** The folders used last that are still there, the latest first; before any was recorded, those of the sessions. */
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
