import { chmodSync, mkdirSync, readdirSync, rmSync, statfsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { stateDirName } from "../../shared/brand/brand-record.ts";
import { diskFullMessage, errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { isRunning } from "./running-process.ts";

/** The folder of all durable state. Ask for it anew at every use: it comes back when somebody removed it. */
export function storeRoot(): string {
  const wanted = (process.env.VORQ_STORE_ROOT ?? "").trim();
  if (wanted === "") return ensureDir(join(homedir(), stateDirName()));
  return ensureDir(wanted.startsWith("~") ? join(homedir(), wanted.slice(1)) : wanted);
}

export const settingsFile = () => join(storeRoot(), "settings.json");
export const recentDirsFile = () => join(storeRoot(), "recent-dirs.json");

/** The failure of a write, in the person's words: that nothing more fits says more than what could not be done. */
export function writeFailure(otherwise: string): Error {
  let isFull = false;
  try {
    isFull = statfsSync(storeRoot()).bavail === 0;
  } catch {
    // Then the other words are all there is to say.
  }
  return new Error(isFull ? diskFullMessage() : otherwise);
}

/** Removes what a process that was killed had begun to write. */
export function removeUnfinishedWrites(): void {
  const root = storeRoot();
  const entries = readdirSync(root, { withFileTypes: true });
  const folders = entries.flatMap((entry) => (entry.isDirectory() ? join(root, entry.name) : []));
  for (const folder of [root, ...folders]) {
    for (const name of readdirSync(folder)) {
      const [, owner] = /^\..+\.(\d+)\.[0-9a-f-]{36}\.tmp$/.exec(name) ?? [];
      if (owner && !isRunning(Number(owner))) rmSync(join(folder, name), { force: true });
    }
  }
}

/** Makes the folder with its parents and closes it to other users, also when it stood already. */
export function ensureDir(dir: string): string {
  try {
    const mode = statSync(dir, { throwIfNoEntry: false })?.mode;
    if (mode === undefined) mkdirSync(dir, { recursive: true, mode: 0o700 });
    // Windows knows no such rights. A look at a folder that is as it should be writes nothing.
    if (mode === undefined || ((mode & 0o777) !== 0o700 && process.platform !== "win32"))
      chmodSync(dir, 0o700);
    return dir;
  } catch (error) {
    log("store", "falha ao criar diretório:", errorMessage(error));
    throw error;
  }
}
