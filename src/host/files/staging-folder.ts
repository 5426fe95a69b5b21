import { randomUUID } from "node:crypto";
import { lstatSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { isRunning } from "../state/running-process.ts";

const OWNED = /^(\d+)-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/**
 * A free place in `folder` for something that gets its final name once it is complete. Removes what killed processes
 * have left in such places.
 */
export function stagingPlace(folder: string, prefix = ""): string {
  for (const name of readdirSync(folder)) {
    const [, owner] = (name.startsWith(prefix) && OWNED.exec(name.slice(prefix.length))) || [];
    if (owner) removeLeftover(join(folder, name), Number(owner));
  }
  return join(folder, `${prefix}${process.pid}-${randomUUID()}`);
}

function removeLeftover(path: string, owner: number): void {
  try {
    // After a restart of a container, an earlier process may have had the same id as this one.
    const isLeft =
      owner === process.pid
        ? lstatSync(path).mtimeMs < performance.timeOrigin
        : owner > 1 && !isRunning(owner);
    if (isLeft) rmSync(path, { recursive: true, force: true });
  } catch (error) {
    // The next call tries again.
    log("files", "could not remove what was left unfinished:", errorMessage(error));
  }
}
