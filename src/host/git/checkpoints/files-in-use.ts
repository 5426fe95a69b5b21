import { readdirSync, readFileSync, readlinkSync } from "node:fs";
import { join, posix } from "node:path";
import { projectText } from "../../files/bounded-read.ts";
import { entryAt } from "../../files/entry-at.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import { canonicalPath } from "../../files/path-containment.ts";
import { inTurns } from "../../waiting/in-turns.ts";

// A program goes on writing to the file that it has opened, also once another one has taken its place: what it writes
// from then on is lost, and a database is damaged.

/** What stands beside a database while a program has it open: its latest changes, and who reads and writes. */
const BESIDE_DATABASES = ["-wal", "-shm", "-journal"];

/** This file stands in a folder that is one database, while its server runs. */
const ONLY_WHILE_RUNNING = "postmaster.pid";
/** Other servers have one of these open there. It may stay when they end, and other folders may have such a file too. */
const OPEN_WHILE_RUNNING = ["mongod.lock", "ibtmp1", "LOCK"];

/** One of these stands in a folder that is one database of a server, also when that doesn't run. */
const IN_DATABASES = ["PG_VERSION", "ibdata1", "WiredTiger"];

export const isDatabaseFolder = (folder: string): boolean =>
  IN_DATABASES.some((name) => entryAt(join(folder, name))?.isFile()) || isLevelDb(folder);

/** Whether a program keeps a LevelDB or RocksDB there: its latest changes stand in "000003.log" and the like. */
export const isLevelDb = (folder: string): boolean =>
  projectText(join(folder, "CURRENT"))?.startsWith("MANIFEST-") === true;

/** The database to which a file beside it belongs, else the file itself. */
export function databaseOf(path: string): string {
  const end = BESIDE_DATABASES.find((beside) => path.endsWith(beside)) ?? "";
  return path.slice(0, path.length - end.length);
}

/** Finds out which files running programs may write to, and answers whether a path is one of them. */
export async function filesInUse(root: string): Promise<(path: string) => boolean> {
  const open = await openForWriting(root);
  const folders = new Map<string, boolean>();
  const isDatabase = (folder: string) => {
    const known = folders.get(folder);
    if (known !== undefined) return known;
    const isRunning =
      OPEN_WHILE_RUNNING.some((name) => open.has(posix.join(folder, name))) ||
      entryAt(join(root, folder, ONLY_WHILE_RUNNING)) !== undefined;
    folders.set(folder, isRunning);
    return isRunning;
  };
  return (path) => {
    const database = databaseOf(path);
    const beside = BESIDE_DATABASES.map((end) => database + end);
    return (
      [path, database, ...beside].some((file) => open.has(file)) ||
      (entryAt(join(root, database))?.isFile() === true &&
        beside.some((file) => entryAt(join(root, file)))) ||
      foldersAbove(path).some(isDatabase)
    );
  };
}

/** The files below a folder that this person's programs have open for writing. Only Linux tells. */
async function openForWriting(root: string): Promise<Set<string>> {
  const [open, folder, takeTurns] = [new Set<string>(), `${canonicalPath(root)}/`, inTurns()];
  for (const process of entriesOf("/proc").filter((name) => /^\d+$/.test(name))) {
    for (const number of entriesOf(`/proc/${process}/fd`)) {
      await takeTurns();
      try {
        const file = readlinkSync(`/proc/${process}/fd/${number}`);
        if (!file.startsWith(folder)) continue;
        const [, mode] =
          /^flags:\s*\d*([0-7])$/m.exec(readFileSync(`/proc/${process}/fdinfo/${number}`, "utf8")) ?? [];
        // The last two bits are zero for a file that is only read.
        if (Number(mode) % 4 > 0) open.add(file.slice(folder.length));
      } catch {
        // The program has closed it.
      }
    }
  }
  return open;
}

function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    // Other systems have no such folder, and the programs of others can't be looked at.
    return [];
  }
}
