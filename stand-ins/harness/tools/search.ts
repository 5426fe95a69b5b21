import { execFile, spawn } from "node:child_process";
import { statSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { createInterface } from "node:readline";
import { promisify } from "node:util";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { failedResult, type ToolResult, textResult } from "../conversation/records.ts";
import type { CallSurroundings } from "./native-tools.ts";

const MAX_FILES = 500;
const MAX_HITS = 200;
const MAX_CHARACTERS = 30_000;
const MAX_LINE = 500;
const MAX_LIST_BYTES = 64 * 1024 * 1024;
/** What a repository sets for its people must neither run a program nor change the form of the answer. */
const SETTINGS = ["core.fsmonitor=false", "color.grep=never", "grep.column=false", "grep.fullName=false"];
const GIT = SETTINGS.flatMap((setting) => ["-c", setting]);

export async function findFiles(args: JsonRecord, surroundings: CallSurroundings): Promise<ToolResult> {
  const { cwd } = surroundings;
  const place = await placeOf(args.path, surroundings);
  const given = String(args.pattern).replace(/^\.\//, "");
  const pattern = given.startsWith(`${place.folder}/`) ? given.slice(place.folder.length + 1) : given;
  // A pattern without a folder finds the name anywhere.
  const wanted = `:(glob)${pattern.includes("/") ? "" : "**/"}${pattern}`;
  const words = place.isTracked
    ? ["ls-files", "-coz", "--exclude-standard", "--", ...choices(wanted)]
    : ["grep", "-lz", "--no-index", "-e", "", "--", ...choices(wanted), ...WITHOUT_PACKAGES];
  const names = await git(words, place.folder, surroundings.signal);
  const found = [...new Set(names.split("\0"))].flatMap((name) => {
    const file = join(place.folder, name);
    const status = name === "" ? undefined : statSync(file, { throwIfNoEntry: false });
    return status?.isFile() ? [{ file, changed: status.mtimeMs }] : [];
  });
  if (found.length === 0) return textResult("No files found.");
  found.sort((a, b) => b.changed - a.changed || (a.file < b.file ? -1 : 1));
  const lines = found.slice(0, MAX_FILES).map(({ file }) => relative(cwd, file));
  if (found.length > MAX_FILES) lines.push(`[${found.length - MAX_FILES} more files]`);
  return textResult(slashed(lines.join("\n")));
}

export async function searchText(args: JsonRecord, surroundings: CallSurroundings): Promise<ToolResult> {
  const place = await placeOf(args.path, surroundings);
  const files = args.files === undefined ? "**" : String(args.files);
  const where = place.name
    ? [`:(literal)${place.name}`]
    : choices(`:(glob)${files.includes("/") ? "" : "**/"}${files}`);
  const look = (kind: string) => {
    const words = [`-znI${kind}`, place.isTracked ? "--untracked" : "--no-index"];
    if (args.ignore_case === true) words.push("-i");
    words.push("-e", String(args.pattern), "--", ...where, ...(place.isTracked ? [] : WITHOUT_PACKAGES));
    return hitsOf(words, place.folder, surroundings);
  };
  let { hits, complaint } = await look("P");
  // Some systems bring a git that knows extended expressions only.
  if (complaint.includes("USE_LIBPCRE")) ({ hits, complaint } = await look("E"));
  if (hits.length > 0) return textResult(hits.join("\n"));
  return complaint ? failedResult(complaint.trim()) : textResult("No matches.");
}

async function hitsOf(words: string[], folder: string, { cwd, signal }: CallSurroundings) {
  const child = spawn("git", [...GIT, "grep", ...words], {
    ...{ cwd: folder, stdio: ["ignore", "pipe", "pipe"], signal },
  });
  const ended = new Promise<void>((done) => child.on("error", () => done()).on("close", () => done()));
  let complaint = "";
  child.stderr.on("data", (text) => {
    complaint += text;
  });
  const hits: string[] = [];
  let size = 0;
  for await (const line of createInterface({ input: child.stdout })) {
    const [name = "", number, ...text] = line.split("\0");
    // The rest of a line with a carriage return in it.
    if (number === undefined) continue;
    const hit = `${slashed(relative(cwd, join(folder, name)))}:${number}: ${text.join("").slice(0, MAX_LINE)}`;
    size += hit.length;
    if (hits.length === MAX_HITS || size > MAX_CHARACTERS) {
      hits.push("[more matches left out: search for less, or in fewer files]");
      child.kill();
      break;
    }
    hits.push(hit);
  }
  await ended;
  return { hits, complaint };
}

const WITHOUT_PACKAGES = [":(exclude,glob)**/node_modules/**"];

/**
 * Where to look. What the project's git ignores is left out, unless the model names a folder that is ignored
 * itself; without git all is looked at.
 */
async function placeOf(path: unknown, { cwd, signal }: CallSurroundings) {
  const target = resolve(cwd, String(path ?? "."));
  const isFolder = statSync(target).isDirectory();
  const folder = isFolder ? target : dirname(target);
  const name = isFolder ? undefined : basename(target);
  const ignored = await git(["check-ignore", "-q", name ?? "."], folder, signal).then(
    () => true,
    ({ code }) => code !== 1,
  );
  return { folder, name, isTracked: !ignored };
}

async function git(words: string[], cwd: string, signal: AbortSignal): Promise<string> {
  const run = promisify(execFile);
  return (await run("git", [...GIT, ...words], { cwd, signal, maxBuffer: MAX_LIST_BYTES })).stdout;
}

/** Git's patterns know no `{a,b}`, and might lead out of the folder that was asked for. */
function choices(pattern: string): string[] {
  const group = /\{([^{}]*)\}/.exec(pattern);
  if (!group) {
    if (/^(?:\/|\w:)|(?:^|[\\/])\.\.(?:[\\/]|$)/.test(pattern.replace(/^:\(glob\)(?:\*\*\/)?/, ""))) {
      throw new Error("A pattern must stay in its folder; name another folder in `path`.");
    }
    return [pattern];
  }
  const [whole, inner = ""] = group;
  return inner.split(",").flatMap((one) => choices(pattern.replace(whole, () => one)));
}

function slashed(path: string): string {
  return path.replaceAll("\\", "/");
}
