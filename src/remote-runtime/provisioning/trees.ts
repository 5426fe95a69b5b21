/*
 * Puts a tool's files on disk in two steps that the caller joins. stageTree decodes them into a
 * fresh hidden folder under the root and returns its path, which installTree then renames to the
 * destination. Both check the same signal between their steps, and a failure while staging removes
 * the half-written folder.
 */
import { randomUUID } from "node:crypto";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { refuseLinks, safePath } from "../../host/remote/provisioning/bundle-path.ts";
import type { RemoteToolFile } from "../../host/remote/provisioning/payload.ts";

/** Writes a tool's files beside their final place, so that they can be moved there in one step. */
export async function stageTree(
  root: string,
  files: readonly RemoteToolFile[],
  signal: AbortSignal,
): Promise<string> {
  refuseCancelled(signal);
  const staging = join(root, `.remote-provision-${randomUUID()}`);
  await mkdir(staging, { mode: 0o700 });
  try {
    for (const { path, data, executable } of files) {
      refuseCancelled(signal);
      const target = join(staging, safePath(path));
      await mkdir(dirname(target), { recursive: true, mode: 0o700 });
      // With "wx" a second entry for the same path fails with EEXIST instead of overwriting the
      // first.
      await writeFile(target, Buffer.from(data, "base64"), { flag: "wx", mode: executable ? 0o700 : 0o600 });
    }
    refuseCancelled(signal);
    return staging;
  } catch (error) {
    await rm(staging, { recursive: true, force: true });
    throw error;
  }
}

/** Replaces a tool completely, or leaves the old one. */
export async function installTree(
  root: string,
  staging: string,
  destination: string,
  signal: AbortSignal,
): Promise<void> {
  refuseCancelled(signal);
  await refuseLinks(root, destination);
  await mkdir(dirname(destination), { recursive: true, mode: 0o700 });
  // The last check for cancellation. Stopping between the two renames below would leave no tool at
  // the destination.
  refuseCancelled(signal);
  const backup = `${destination}.previous-${randomUUID()}`;
  const hadOne = await rename(destination, backup).then(
    () => true,
    (error: NodeJS.ErrnoException) => {
      // ENOENT means a first installation, so there is nothing to put back or remove later.
      if (error.code === "ENOENT") return false;
      throw error;
    },
  );
  try {
    await rename(staging, destination);
  } catch (error) {
    if (hadOne) await rename(backup, destination);
    throw error;
  }
  if (hadOne) await rm(backup, { recursive: true, force: true });
}

export function refuseCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw new DOMException("Remote tool provisioning cancelled.", "AbortError");
}
