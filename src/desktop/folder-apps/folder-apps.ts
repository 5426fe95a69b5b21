/*
 * Finds which catalogued programs exist on this machine, lists them with their icons and opens a
 * folder in one of them. The search runs once, on the first `list` or `open`, and both wait for
 * the same promise. Its result is also kept as a plain array, from which `iconOf` answers without
 * waiting. Opening goes either through the shell, for the file manager, or through a detached
 * child process.
 */
import { spawn } from "node:child_process";
import { homedir } from "node:os";
import { win32 } from "node:path";
import { resolveCommand } from "../../host/connectors/protocol/windows-command.ts";
import { isDirectory } from "../../host/files/is-directory.ts";
import type { FolderApp } from "../../shared/folder-apps/folder-app-requests.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { str } from "../../shared/text/json-values.ts";
import type { Shell } from "../../shell/contract.ts";
import { FOLDER_APPS } from "./catalogue.ts";
import { findApplication, type Launcher, type Machine } from "./find-application.ts";

interface FoundApp {
  id: string;
  /**
   * Undefined for the system's file manager, whose name `list` works out at each call from the
   * platform and the current language.
   */
  name: string | undefined;
  launcher: Launcher;
  icon: string | null;
}

/** The programs on this machine that can open a folder. Newly installed ones are found after a restart. */
export class FolderApps {
  readonly #system: Shell["system"];
  readonly #machine: Machine;
  /**
   * Holds the promise and not the result, so that callers arriving during the search join it
   * instead of starting another.
   */
  #detection: Promise<FoundApp[]> | undefined;
  #found: FoundApp[] = [];

  constructor(
    system: Shell["system"],
    machine: Machine = { platform: process.platform, environment: process.env, home: homedir() },
  ) {
    this.#system = system;
    this.#machine = machine;
  }

  get requests(): Requests {
    return {
      "app/folders/apps": async () => ({ apps: await this.list() }),
      "app/folders/open": async ({ appId, path }) => {
        await this.open(str(appId), str(path));
        return {};
      },
    };
  }

  async list(): Promise<FolderApp[]> {
    const found = await this.#detect();
    return found.map(({ id, name, icon }) => ({ id, name: name ?? this.#fileManager(), icon }));
  }

  /** Undefined before the first list. */
  iconOf(id: string): string | undefined {
    // An application without a picture has `null` here, which becomes undefined just like an
    // unknown id.
    return this.#found.find((app) => app.id === id)?.icon ?? undefined;
  }

  /** Settles as soon as the system has started the program. */
  async open(id: string, folder: string): Promise<void> {
    if (folder === "") return;
    if (!isDirectory(folder)) {
      console.error("[desktop] refused to open a path that is not a folder:", folder);
      return;
    }
    const found = await this.#detect();
    // An id that is no longer found falls back to the first entry in catalogue order. With nothing
    // found at all, `app` is undefined and the call ends quietly.
    const app = found.find((candidate) => candidate.id === id) ?? found[0];
    // A failed start is logged and not passed on, so the request `app/folders/open` still answers
    // with an empty object.
    try {
      if (app) await this.#launch(app.launcher, folder);
    } catch (error) {
      console.error("[desktop] could not open the folder:", errorMessage(error));
    }
  }

  #detect(): Promise<FoundApp[]> {
    this.#detection ??= Promise.all(
      FOLDER_APPS.map(async (entry): Promise<FoundApp[]> => {
        const launcher = await findApplication(entry, this.#machine);
        // An absent program gives an empty array, which `flat` removes below; the others keep the
        // order of the catalogue, whichever search ends first.
        if (!launcher) return [];
        const picture = launcher.kind === "system" ? this.#fileManagerPath() : launcher.path;
        // A picture that can't be read costs the application only its icon, not its place in the
        // list.
        const icon = picture ? await this.#system.fileIcon(picture).catch(() => null) : null;
        return [{ id: entry.id, name: entry.name, launcher, icon }];
      }),
    ).then((found) => {
      this.#found = found.flat();
      return this.#found;
    });
    return this.#detection;
  }

  async #launch(launcher: Launcher, folder: string): Promise<void> {
    if (launcher.kind === "system") {
      // `openPath` reports failure as text, not by rejecting; it is thrown here so that both ways
      // of launching fail alike for `open`.
      const problem = await this.#system.openPath(folder);
      if (problem) throw new Error(problem);
      return;
    }
    const { platform, environment } = this.#machine;
    // On a Mac a bundle is handed to `open -a`. Otherwise `resolveCommand` gives the command, and
    // its own `verbatim`, if it has one, replaces the `false` before the spread.
    const { command, args, verbatim } =
      launcher.kind === "bundle"
        ? { command: "open", args: ["-a", launcher.path, folder], verbatim: false }
        : { verbatim: false, ...resolveCommand(launcher.path, [folder], environment, { platform }) };
    // Detached, without shared streams and, after `unref`, not waited for: the program can outlive
    // the workbench and doesn't keep it running.
    const child = spawn(command, args, {
      ...{ env: environment, detached: true, stdio: "ignore", windowsVerbatimArguments: verbatim },
    });
    child.unref();
    // The listeners are attached in the same turn as `spawn`, before either event can fire. Later
    // exit codes are not looked at.
    await new Promise((resolve, reject) => child.once("spawn", resolve).once("error", reject));
  }

  #fileManager(): string {
    if (this.#machine.platform === "darwin") return "Finder";
    if (this.#machine.platform === "win32") return "Explorer";
    return t("Gerenciador de arquivos", "File manager");
  }

  #fileManagerPath(): string | undefined {
    const { platform, environment } = this.#machine;
    if (platform === "darwin") return "/System/Library/CoreServices/Finder.app";
    // `||` also covers an empty `SystemRoot`, and `win32.join` gives backslashes whatever system
    // this code runs on.
    if (platform === "win32") return win32.join(environment.SystemRoot || "C:\\Windows", "explorer.exe");
    return undefined;
  }
}
