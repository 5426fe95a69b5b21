import type { ChildProcess } from "node:child_process";
import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import open from "open";
import type { SystemServices } from "../contract.ts";
import type { Frame } from "../frame/frame.ts";
import { runProgram } from "./programs.ts";

/** An opener that fails does so at once; one that still runs has started what it opens. */
const OPENER_LIMIT = 1500;

export function systemServices(
  frontFrame: () => Frame | undefined,
  environment: NodeJS.ProcessEnv,
  ending: AbortSignal,
): SystemServices {
  return {
    async openAddress(url) {
      if (!URL.canParse(url)) return false;
      return (await start(new URL(url).href)) === "";
    },
    async openPath(path) {
      try {
        await stat(path);
      } catch (error) {
        return (error as Error).message;
      }
      return start(path);
    },
    async trash(path) {
      // Many small modules, for what is rarely done.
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
    fileIcon: async () => null,
    async defaultBrowser() {
      const unknown = { name: "", icon: null };
      if (process.platform !== "linux") return unknown;
      const asked = await runProgram("xdg-settings", ["get", "default-web-browser"], environment, ending);
      const entry = asked?.code === 0 ? asked.output.trim() : "";
      return entry ? { name: await applicationName(entry, environment), icon: null } : unknown;
    },
  };
}

/** "" or the reason why nothing opened. */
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

/** From the menu entry "firefox.desktop" to the name that the menu shows. */
async function applicationName(entry: string, environment: NodeJS.ProcessEnv): Promise<string> {
  const shared = (environment.XDG_DATA_DIRS || "/usr/local/share:/usr/share").split(":");
  const own = environment.XDG_DATA_HOME || join(environment.HOME ?? "", ".local/share");
  for (const folder of [own, ...shared]) {
    const text = await readFile(join(folder, "applications", entry), "utf8").catch(() => "");
    const name = /^Name=(.+)$/m.exec(text)?.[1];
    if (name) return name.trim();
  }
  return entry;
}
