import { execFile } from "node:child_process";
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { REMOTE_NODE_MAJOR, REMOTE_NODE_VERSION } from "../../src/host/remote/protocol/versions.ts";
import { repositoryRoot } from "../harness/executable.ts";

/**
 * The Node.js program for remote hosts: the running one if its version fits, else the right release from the package
 * registry. It isn't a dependency of the project, since the project's own scripts would then run with it.
 */
export async function remoteInterpreter(): Promise<string> {
  if (Number(process.versions.node.split(".")[0]) === REMOTE_NODE_MAJOR) return process.execPath;
  const cache = join(repositoryRoot(fileURLToPath(import.meta.url)), "node_modules/.cache/stand-ins");
  const file = join(cache, `node-${REMOTE_NODE_VERSION}`);
  if (existsSync(file)) return file;
  mkdirSync(cache, { recursive: true });
  const folder = mkdtempSync(join(cache, "interpreter-"));
  const run = promisify(execFile);
  try {
    const name = `node-${process.platform}-${process.arch}@${REMOTE_NODE_VERSION}`;
    const { stdout } = await run("npm", ["pack", "--silent", name], { cwd: folder });
    await run("tar", ["-xzf", stdout.trim(), "package/bin/node"], { cwd: folder });
    copyFileSync(join(folder, "package/bin/node"), join(folder, "node"));
    renameSync(join(folder, "node"), file);
    return file;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
