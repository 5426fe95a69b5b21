/*
 * Finds the button layout on Linux, from `gsettings` on GNOME, Unity and Pantheon and from GTK's
 * settings file elsewhere, and looks for window buttons in its left half. A layout that can't be
 * read counts as empty, so the answer is then false.
 */
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { runProgram } from "./programs.ts";

const ASK_LIMIT = 1000;

/**
 * Whether the desktop puts a window's buttons at the left. The browser then lays them over the page there too,
 * without telling the page.
 */
export async function hasLeftButtons(environment: NodeJS.ProcessEnv): Promise<boolean> {
  if (process.platform !== "linux") return false;
  const layout = /GNOME|Unity|Pantheon/i.test(environment.XDG_CURRENT_DESKTOP ?? "")
    ? await askDesktop(environment)
    : await readToolkitFile(environment);
  // The colon parts left from right: `close,minimize:menu` gives true, `menu:close` false. The
  // quotation marks that `gsettings` prints don't disturb the search.
  return /close|minimize|maximize/.test(layout.split(":", 1)[0] ?? "");
}

async function askDesktop(environment: NodeJS.ProcessEnv): Promise<string> {
  const words = ["get", "org.gnome.desktop.wm.preferences", "button-layout"];
  const asked = await runProgram("gsettings", words, environment, AbortSignal.timeout(ASK_LIMIT));
  return asked?.code === 0 ? asked.output : "";
}

async function readToolkitFile({ XDG_CONFIG_HOME, HOME }: NodeJS.ProcessEnv): Promise<string> {
  const folder = XDG_CONFIG_HOME || join(HOME || homedir(), ".config");
  const text = await readFile(join(folder, "gtk-3.0/settings.ini"), "utf8").catch(() => "");
  return /^\s*gtk-decoration-layout\s*=(.*)$/m.exec(text)?.[1] ?? "";
}
