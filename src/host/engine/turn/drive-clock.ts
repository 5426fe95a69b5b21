import { randomUUID } from "node:crypto";
import { rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { repositoryFolders } from "../../git/repository.ts";

/** The precision of file times on some drives, and the largest difference between clocks. */
export const COARSE_MS = 2000;
/** A file's time can be this much earlier than the moment of writing, unless the drive only keeps whole seconds. */
export const TICK_MS = 20;

/**
 * How far the drive's clock is ahead, and how much earlier than the moment of writing a file's time can be. Network
 * drives and folders shared by virtual machines have their own clock, and many drives only keep whole seconds.
 */
export async function driveClock(root: string): Promise<{ ahead: number; tick: number }> {
  const { gitDir = root } = (await repositoryFolders(root)) ?? {};
  const probe = join(gitDir, `vorq-checkpoint-${randomUUID()}.index`);
  try {
    const began = Date.now();
    await writeFile(probe, "", { flag: "wx" });
    const ended = Date.now();
    const { mtimeMs } = await stat(probe);
    const isOther = mtimeMs < began - COARSE_MS || mtimeMs > ended + COARSE_MS;
    // The difference is only known as exactly as writing is quick.
    return {
      ahead: isOther ? mtimeMs - began : 0,
      tick: isOther || mtimeMs % 1000 === 0 ? COARSE_MS : TICK_MS,
    };
  } finally {
    await rm(probe, { force: true });
  }
}
