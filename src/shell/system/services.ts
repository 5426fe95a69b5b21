import { type ChildProcess, spawn } from "node:child_process";
import { readFile, stat } from "node:fs/promises";
import { extname, join } from "node:path";
import open from "open";
import type { SystemServices } from "../contract.ts";
import type { Frame } from "../frame/frame.ts";
import { dataFolders, fileIcon } from "./file-icon.ts";
import { runProgram } from "./programs.ts";

/** An opener that fails does so quickly; if it runs longer than this, it has succeeded. */
const OPENER_LIMIT = 1500;

export function systemServices(
  frontFrame: () => Frame | undefined,
  environment: NodeJS.ProcessEnv,
  ending: AbortSignal,
  platform = process.platform,
): SystemServices {
  return {
    async openAddress(url) {
      if (!URL.canParse(url)) return false;
      return (await start(new URL(url).href)) === "";
    },
    async openPath(path) {
      try {
        const isFolder = (await stat(path)).isDirectory();
        // On macOS a folder with an extension may be an application, which would start. Show it in its parent folder
        // instead.
        if (platform === "darwin" && isFolder && extname(path) !== "") {
          return failureOf(spawn("open", ["-R", path], { env: environment, stdio: "ignore" }));
        }
      } catch (error) {
        return (error as Error).message;
      }
      return start(path);
    },
    async trash(path) {
      // Load this only when needed, since it has many small modules.
      const { default: trash } = await import("trash");
      await trash([path], { glob: false });
    },
    async copyImage(png) {
      const image = Buffer.from(png).toString("base64");
      return (
        (await frontFrame()
          ?.call("copyImage", image)
          .catch(() => false)) ?? false
      );
    },
    fileIcon: (path) => fileIcon(path, environment, ending),
    async defaultBrowser() {
      const unknown = { name: "", icon: null };
      if (process.platform !== "linux") return unknown;
      const asked = await runProgram("xdg-settings", ["get", "default-web-browser"], environment, ending);
      const entry = asked?.code === 0 ? asked.output.trim() : "";
      return entry ? { name: await applicationName(entry, environment), icon: null } : unknown;
    },
  };
}

/** Returns "" or the reason why nothing opened. */
async function start(target: string): Promise<string> {
  try {
    const opener = await open(target);
    return await failureOf(opener);
  } catch (error) {
    return (error as Error).message;
  }
}

function failureOf(opener: ChildProcess): Promise<string> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(""), OPENER_LIMIT);
    const end = (problem: string) => {
      clearTimeout(timer);
      resolve(problem);
    };
    opener.on("error", (error) => end(error.message));
    opener.on("exit", (code) => end(code ? `${opener.spawnfile} ended with code ${code}.` : ""));
  });
}

/** The name that menus show for an entry such as "firefox.desktop". */
async function applicationName(entry: string, environment: NodeJS.ProcessEnv): Promise<string> {
  for (const folder of dataFolders(environment)) {
    const text = await readFile(join(folder, "applications", entry), "utf8").catch(() => "");
    const name = /^Name=(.+)$/m.exec(text)?.[1];
    if (name) return name.trim();
  }
  return entry;
}
