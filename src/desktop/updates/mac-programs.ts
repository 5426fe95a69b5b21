/*
 * Reads and copies macOS applications with the system's own programs, each called through a
 * `RunProgram` that tests can replace. `copyFromDiskImage` mounts the image in a fresh folder,
 * picks the one bundle with the expected identifier, compares its version, and copies it between
 * two signature checks. Whatever happens on the way, it detaches the volume at the end.
 */
import { execFile } from "node:child_process";
import { mkdtemp, readdir, rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { ensure } from "./ensure.ts";

/** Runs a program without a shell and answers what it printed; rejects when it fails or takes too long. */
export type RunProgram = (program: string, words: string[], limitMs: number) => Promise<string>;

export const runProgram: RunProgram = async (program, words, limitMs) => {
  const { stdout } = await promisify(execFile)(program, words, { timeout: limitMs });
  return stdout;
};

const READ_MS = 10_000;
const WORK_MS = 120_000;
const DETACH_MS = 30_000;

export async function readPropertyList(run: RunProgram, bundle: string, key: string): Promise<string> {
  const file = join(bundle, "Contents/Info.plist");
  return (await run("/usr/libexec/PlistBuddy", ["-c", `Print :${key}`, file], READ_MS)).trim();
}

interface DiskImage {
  path: string;
  appId: string;
  version: string;
}

/** Copies the application out of a release's disk image, and proves on the way that it is the right one. */
export async function copyFromDiskImage(
  run: RunProgram,
  { path, appId, version }: DiskImage,
  workFolder: string,
  goal: string,
): Promise<void> {
  // Lies beside the work folder and not in it, so removing the work folder cannot run into a
  // mounted volume.
  const volume = await mkdtemp(join(dirname(workFolder), ".update-volume-"));
  try {
    await run("/usr/bin/hdiutil", ["attach", "-readonly", "-nobrowse", "-mountpoint", volume, path], WORK_MS);
    const bundle = await onlyApplication(run, volume, appId);
    // A leading "v" is dropped from the release's version, so "v1.4.0" matches a bundle that says
    // "1.4.0".
    ensure(
      (await readPropertyList(run, bundle, "CFBundleShortVersionString")) === version.replace(/^v/, ""),
      "The downloaded application version does not match the release.",
    );
    // Used on the mounted bundle before copying and on the copy afterwards, so damage done by the
    // copying is noticed too.
    const verify = (target: string) =>
      run("/usr/bin/codesign", ["--verify", "--deep", "--strict", target], WORK_MS);
    await verify(bundle);
    await run("/usr/bin/ditto", [bundle, goal], WORK_MS);
    await verify(goal);
  } finally {
    // Runs after a failed attach as well, which `detach` has to cope with.
    await detach(run, volume);
  }
}

async function onlyApplication(run: RunProgram, volume: string, appId: string): Promise<string> {
  const entries = await readdir(volume, { withFileTypes: true });
  // A symbolic link is not a directory entry, so a link to another folder in the image is passed
  // over.
  const bundles = entries
    .filter((entry) => entry.isDirectory() && entry.name.endsWith(".app"))
    .map(({ name }) => join(volume, name));
  const ids = await Promise.all(bundles.map((bundle) => readPropertyList(run, bundle, "CFBundleIdentifier")));
  // `ids` has the order of `bundles`, so the same place in both belongs to one application.
  const [bundle, ...others] = bundles.filter((_, place) => ids[place] === appId);
  ensure(
    bundle !== undefined && others.length === 0,
    "The update does not contain exactly one application with the expected identifier.",
  );
  return bundle;
}

async function detach(run: RunProgram, volume: string): Promise<void> {
  const tool = "/usr/bin/hdiutil";
  // `rmdir` removes only an empty folder that is not a mount point, which makes its success a test
  // for "nothing is mounted".
  const removeFolder = () =>
    rmdir(volume).then(
      () => true,
      () => false,
    );
  try {
    await run(tool, ["detach", volume], DETACH_MS);
  } catch {
    // If the mount folder can be removed, the image was never attached.
    if (await removeFolder()) return;
    await run(tool, ["detach", "-force", volume], DETACH_MS);
  }
  await removeFolder();
}
