/*
 * Finds the one path that an update may replace, and refuses when the application doesn't run from
 * a supported place. `installTarget` has both code paths checked first and then follows the rules
 * of the platform. A refusal by `ensure` and a failed file system call take the same way out: both
 * become an `UpdateLocationError` that keeps the first error as its cause.
 */
import { access, constants, lstat, realpath, stat } from "node:fs/promises";
import { dirname, isAbsolute, win32 } from "node:path";
import { errorMessage } from "../../shared/text/error-message.ts";
import { ensure } from "./ensure.ts";
import { type RunProgram, readPropertyList } from "./mac-programs.ts";

/** The running application, and how it was started. */
export interface Installation {
  platform: NodeJS.Platform;
  /** Where the application's code was loaded from. */
  appPath: string;
  /**
   * The running executable. On macOS and Windows the target is derived from it.
   */
  execPath: string;
  /**
   * Compared with the bundle's own identifier on macOS; the other platforms don't look at it here.
   */
  appId: string;
  /** On Linux the single file that holds the application. */
  appImage: string | undefined;
}

/** The application can't be replaced where it is. */
export class UpdateLocationError extends Error {
  override name = "UpdateLocationError";
}

/** Answers what an update replaces: a bundle, a file or a folder. */
export async function installTarget(installation: Installation, run: RunProgram): Promise<string> {
  try {
    // The `await` matters: without it a rejection would pass by this `catch` and reach the caller
    // unwrapped.
    return await findTarget(installation, run);
  } catch (error) {
    const message = errorMessage(error) || "The installed application location is not supported.";
    throw new UpdateLocationError(message, { cause: error });
  }
}

/**
 * Throws at once for a bad path or platform and rejects for later checks; the caller's `try`
 * covers both.
 */
function findTarget(installation: Installation, run: RunProgram): Promise<string> {
  assertSafePath(installation.execPath);
  assertSafePath(installation.appPath);
  switch (installation.platform) {
    case "darwin":
      return macBundle(installation, run);
    case "linux":
      return appImage(installation.appImage);
    case "win32":
      return windowsFolder(installation);
    default:
      throw new Error("Automatic updates are not supported on this operating system.");
  }
}

/**
 * Refuses empty paths and those with a NUL or a line break. Spaces and quotes pass.
 */
export function assertSafePath(path: string): void {
  ensure(path !== "" && !/[\0\r\n]/.test(path), "The update path is invalid.");
}

async function macBundle({ execPath, appPath, appId }: Installation, run: RunProgram): Promise<string> {
  // From "/Applications/A.app/Contents/MacOS/A" this takes "/Applications/A.app". Any other shape
  // leaves an empty string, which the next check refuses because it isn't absolute.
  const [, bundle = ""] = /^(.+\.app)\/Contents\/MacOS\/[^/]+$/.exec(execPath) ?? [];
  ensure(isAbsolute(bundle), "Automatic updates require an installed macOS application.");
  ensure(
    appPath.startsWith(`${bundle}/Contents/Resources/`),
    "The running application does not match its installation location.",
  );
  // The resolved path is checked too, since a linked parent folder can hide a disk image or a
  // translocated copy.
  for (const path of [bundle, await realpath(bundle)]) {
    ensure(
      !path.startsWith("/Volumes/") && !path.includes("/AppTranslocation/"),
      "Move the application to Applications and open it there before updating.",
    );
  }
  // `lstat` looks at the bundle's own entry, so links further up the path are still accepted.
  ensure(
    !(await lstat(bundle)).isSymbolicLink(),
    "Automatic updates do not support a symlinked application.",
  );
  ensure(
    (await readPropertyList(run, bundle, "CFBundleIdentifier")) === appId,
    "The installed application identifier does not match this update.",
  );
  await assertWritable(bundle);
  return bundle;
}

async function appImage(path: string | undefined): Promise<string> {
  ensure(
    path !== undefined && isAbsolute(path),
    "Automatic updates on Linux require running the installed AppImage.",
  );
  // `findTarget` has checked only the other two paths, so this one is checked here.
  assertSafePath(path);
  ensure((await lstat(path)).isFile(), "The installed AppImage must be a regular file, not a symbolic link.");
  await access(path, constants.X_OK);
  await assertWritable(path);
  return path;
}

async function windowsFolder({ execPath, appPath }: Installation): Promise<string> {
  ensure(win32.isAbsolute(execPath) && !execPath.includes('"'), "The Windows installation path is invalid.");
  const folder = win32.dirname(execPath);
  // Windows paths ignore case, so both sides are lowered before they are compared.
  ensure(
    appPath.toLowerCase().startsWith(`${folder}\\resources\\`.toLowerCase()),
    "Automatic updates require an installed Windows application.",
  );
  // Rejects when the executable is no longer there.
  await stat(execPath);
  return folder;
}

/**
 * The parent folder must be writable as well, because replacing the target renames entries in it.
 */
async function assertWritable(path: string): Promise<void> {
  try {
    await access(path, constants.W_OK);
    await access(dirname(path), constants.W_OK);
  } catch {
    throw new Error(
      "The application location is not writable. " +
        "Move the application to a writable location or install the release manually.",
    );
  }
}
