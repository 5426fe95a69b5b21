/*
 * Connects `Updater` to the release feed, the download, the installer, the shell and the host.
 * Requests read the state or begin an installation, and changes go out through `tell`. Where the
 * application doesn't update itself the requests still answer, but neither the timer nor the focus
 * starts a check, so the state stays idle and a request to install does nothing.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { brand, brandId } from "../../shared/brand/brand-record.ts";
import type { Shell } from "../../shell/contract.ts";
import type { Desktop } from "../desktop.ts";
import { type Installation, installTarget } from "./install-location.ts";
import { prepareUpdate } from "./installer.ts";
import { runProgram } from "./mac-programs.ts";
import { downloadRelease } from "./release/release-download.ts";
import { fetchAvailableRelease } from "./release/release-feed.ts";
import { Updater } from "./updater.ts";

/** Only an application installed as a package updates itself, and only where releases exist. */
export function updatesItself({ packaged }: Pick<Shell, "packaged">): boolean {
  const { platform, arch } = process;
  return packaged && ["darwin", "win32", "linux"].includes(platform) && ["arm64", "x64"].includes(arch);
}

/** The application keeps itself up to date. */
export function updates({ shell, host, tell }: Pick<Desktop, "shell" | "host" | "tell">): Subsystem {
  const { platform, arch } = process;
  const installation: Installation = {
    ...{ platform, execPath: process.execPath, appPath: shell.folders.program },
    appId: brand().brand.desktop.appId,
    appImage: process.env.APPIMAGE,
  };
  const updater = new Updater({
    check: (signal) =>
      fetchAvailableRelease({ brand: brand(), currentVersion: shell.version, platform, arch, signal }),
    async download({ asset }, onProgress, signal) {
      // Fails before the download when the application can't be replaced.
      await installTarget(installation, runProgram);
      // `installTarget` gets no signal, so a shutdown in the meantime is noticed here, before a
      // folder is created.
      signal.throwIfAborted();
      const folder = await mkdtemp(join(tmpdir(), `${brandId()}-update-`));
      const cleanUp = () => rm(folder, { recursive: true, force: true });
      try {
        return { path: await downloadRelease(asset, { folder, onProgress, signal }), folder, cleanUp };
      } catch (error) {
        // `Updater` gets `cleanUp` only with a finished download, so a failed one must remove its
        // folder here.
        await cleanUp();
        throw error;
      }
    },
    // The work folder is the download's own, so the download's clean-up, which deletes it, has to
    // come after the update's.
    prepare: ({ version }, { path, folder }) =>
      prepareUpdate(
        { ...installation, download: path, workFolder: folder, version, pid: process.pid },
        runProgram,
      ),
    // Nothing aborts this signal. `Updater` itself stops waiting at shutdown.
    idle: () => host.finish(new AbortController().signal),
    mayQuit: () => shell.mayQuit(),
    quit: () => shell.quit(),
    onChange: (state) => tell({ kind: "update", state }),
  });
  const isEnabled = updatesItself(shell);
  const stopWatching = isEnabled ? shell.onFocus(() => updater.activated()) : undefined;
  return {
    requests: {
      "app/updates/state": () => updater.state,
      "app/updates/install": () => updater.install(),
    },
    start() {
      if (isEnabled) updater.start();
    },
    dispose() {
      stopWatching?.();
      updater.dispose();
    },
  };
}
