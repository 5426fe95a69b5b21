/*
 * Turns the path of a program into a data URL with its icon. On macOS and Windows it starts tools
 * of the system and takes what they produce. On other platforms it reads the menu entries in the
 * data folders, takes the first one that starts a program with the same file name, and then looks
 * in those folders for the icon that the entry names. The order of the data folders therefore
 * decides twice: which entry wins, and which picture. Files and folders that can't be read count
 * as empty, so the search goes on past them.
 */
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, extname, isAbsolute, join } from "node:path";
import { powerShellText } from "./power-shell-text.ts";
import { runProgram } from "./programs.ts";

/** Ordered by how close they are to the size in menus. */
const SIZES = ["32x32", "48x48", "64x64", "scalable", "128x128", "256x256", "512x512"];
/**
 * Limit in bytes before encoding. Base64 makes the address a third longer, up to 349,528
 * characters for a file of exactly this size.
 */
const LONGEST = 262_144;

/** Address of the system's icon for a program; null when it has none. */
export async function fileIcon(
  path: string,
  environment: NodeJS.ProcessEnv,
  ending: AbortSignal,
  platform: NodeJS.Platform = process.platform,
): Promise<string | null> {
  const run = (program: string, ...words: string[]) => runProgram(program, words, environment, ending);
  if (platform === "darwin") return macIcon(path, run);
  if (platform === "win32") return windowsIcon(path, run);
  for (const entry of await menuEntries(environment)) {
    // Only file names are compared, so /usr/bin/zed also matches an entry that starts /opt/zed.
    // The first match is final, even when its icon can't be found.
    if (basename(programOf(entry)) === basename(path)) return iconOf(entry, environment);
  }
  return null;
}

/** The folders with the menu entries and icons of programs; the person's own come first. */
export function dataFolders({ XDG_DATA_HOME, XDG_DATA_DIRS, HOME = "" }: NodeJS.ProcessEnv): string[] {
  const shared = (XDG_DATA_DIRS || "/usr/local/share:/usr/share").split(":");
  return [XDG_DATA_HOME || join(HOME, ".local/share"), ...shared];
}

/** What a menu entry starts. Some set variables for it first, as in `env A=1 program`. */
function programOf(entry: string): string {
  const line = /^Exec=(.*)$/m.exec(entry)?.[1] ?? "";
  // A quoted part may contain spaces: `"/opt/My Editor/zed" %U` gives `/opt/My Editor/zed` and
  // `%U`.
  const words = (line.match(/(?:"[^"]*"|[^\s"])+/g) ?? []).map((word) => word.replaceAll('"', ""));
  return words.find((word) => basename(word) !== "env" && !/^\w+=/.test(word)) ?? "";
}

async function menuEntries(environment: NodeJS.ProcessEnv): Promise<string[]> {
  const folders = dataFolders(environment).map((folder) => join(folder, "applications"));
  const names = await Promise.all(folders.map((folder) => readdir(folder).catch(() => [])));
  const files = folders.flatMap((folder, index) => (names[index] ?? []).map((name) => join(folder, name)));
  const entries = files.filter((file) => file.endsWith(".desktop"));
  // The result keeps the order of the folders, which puts the person's own entries before the
  // shared ones.
  return Promise.all(entries.map((file) => readFile(file, "utf8").catch(() => "")));
}

async function iconOf(entry: string, environment: NodeJS.ProcessEnv): Promise<string | null> {
  const icon = /^Icon=(.+)$/m.exec(entry)?.[1]?.trim();
  if (!icon) return null;
  if (isAbsolute(icon)) return picture(icon);
  for (const folder of dataFolders(environment)) {
    const places = [...SIZES.map((size) => `icons/hicolor/${size}/apps`), "pixmaps"];
    // The ending is appended and not exchanged, since names may have dots: `dev.Zed` becomes
    // `dev.Zed.svg`.
    for (const file of places.flatMap((place) => [".png", ".svg"].map((end) => join(place, icon + end)))) {
      const found = await picture(join(folder, file));
      if (found) return found;
    }
  }
  return null;
}

async function picture(file: string): Promise<string | null> {
  const kind = { ".png": "png", ".svg": "svg+xml" }[extname(file)];
  const bytes = kind && (await readFile(file).catch(() => undefined));
  return bytes && bytes.length <= LONGEST ? `data:image/${kind};base64,${bytes.toString("base64")}` : null;
}

type Run = (program: string, ...words: string[]) => ReturnType<typeof runProgram>;

async function macIcon(application: string, run: Run): Promise<string | null> {
  const asked = await run("defaults", "read", join(application, "Contents/Info"), "CFBundleIconFile");
  const name = asked?.code === 0 ? asked.output.trim() : "";
  if (!name) return null;
  const source = join(application, "Contents/Resources", extname(name) ? name : `${name}.icns`);
  const folder = await mkdtemp(join(tmpdir(), "icon-"));
  const file = join(folder, "icon.png");
  // The result needs no check: without a written file, `picture` returns null.
  await run("sips", "-s", "format", "png", "-Z", "32", source, "--out", file);
  return picture(file).finally(() => rm(folder, { recursive: true }));
}

async function windowsIcon(program: string, run: Run): Promise<string | null> {
  // The picture is printed as base64 because `runProgram` reads the output as UTF-8 text, which
  // would damage raw bytes.
  const script =
    "Add-Type -AssemblyName System.Drawing; $s = New-Object IO.MemoryStream;" +
    `[Drawing.Icon]::ExtractAssociatedIcon(${powerShellText(program)}).ToBitmap().Save($s, 'Png');` +
    "[Convert]::ToBase64String($s.ToArray())";
  const drawn = await run("powershell.exe", "-NoProfile", "-Command", script);
  const text = drawn?.code === 0 ? drawn.output.trim() : "";
  return text ? `data:image/png;base64,${text}` : null;
}
