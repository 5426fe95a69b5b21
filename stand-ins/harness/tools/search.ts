import { execFile, spawn } from "node:child_process";
import { setMaxListeners } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join, relative } from "node:path";
import { createInterface } from "node:readline";
import { promisify } from "node:util";
import { fileText } from "../../../src/host/files/file-text.ts";
import { fileAt, isInsideProject } from "../../../src/host/files/path-containment.ts";
import { quietGit } from "../../../src/host/git/command/run-git.ts";
import { resolveRepoRoot } from "../../../src/host/permissions/repository-root.ts";
import { timeLimit } from "../../../src/host/waiting/time-limit.ts";
import { unlessAborted } from "../../../src/host/waiting/unless-aborted.ts";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { type ToolResult, textResult } from "../conversation/records.ts";
import type { CallSurroundings } from "./native-tools.ts";
import { readTextFile, westernByte } from "./text-file.ts";

const MAX_FILES = 500;
const MAX_HITS = 200;
const MAX_CHARACTERS = 30_000;
const MAX_LINE = 500;
const MAX_MINUTES = 5;
const MAX_LIST_BYTES = 64 * 1024 * 1024;
/** Git reads each file that it searches into memory, also a film. */
const MAX_SEARCHED_BYTES = 256 * 1024 * 1024;
/** Overrides settings of the person or repository that change the output, or that git refuses here. */
const SETTINGS = ["color.grep=never", "grep.column=false", "grep.fullName=false", "submodule.recurse=false"];
const OWN_SETTINGS = SETTINGS.flatMap((setting) => ["-c", setting]);
/** Git gives up the whole search when a pattern takes too many steps, which it does in very long lines. */
const GIVEN_UP = /pcre2\w+ failed with error code/;
const LONG_LINE = ".{5000}";
const MAX_NAMES = 10;
/** How texts in UTF-16 begin. */
const UTF16_MARK = "\\A(?:\\xff\\xfe|\\xfe\\xff)";
/** `$` also matches before the carriage return of a Windows line end. */
const ANY_LINE_END = "(*ANYCRLF)";

/** A place to search. Files that git ignores are skipped, except in a folder that the model names. */
interface Place {
  folder: string;
  /** The only file to search. */
  name?: string | undefined;
  kind: "repository" | "ignored" | "plain";
}

/** The folder may be a whole disk, or lie on a drive that no longer answers. */
export function inTime(search: typeof findFiles): typeof findFiles {
  return (args, surroundings) => {
    const limit = timeLimit(MAX_MINUTES * 60_000);
    const signal = AbortSignal.any([limit, surroundings.signal]);
    // A search starts a program for each repository in the folder.
    setMaxListeners(0, signal);
    const tookLong = () =>
      new Error(`The search was given up after ${MAX_MINUTES} minutes: search in a smaller folder.`);
    return unlessAborted(search(args, { ...surroundings, signal }), limit, tookLong);
  };
}

export async function findFiles(args: JsonRecord, surroundings: CallSurroundings): Promise<ToolResult> {
  const { signal } = surroundings;
  const { base, place } = placeOf(args.path, surroundings);
  const given = String(args.pattern).replace(/^\.\//, "");
  const pattern = given.startsWith(`${place.folder}/`) ? given.slice(place.folder.length + 1) : given;
  let found = standing(await lookIn(place, anywhere(pattern), signal, filesIn));
  const areIgnored = found.length === 0;
  if (areIgnored) {
    // The model might take a folder of projects for an empty one, and an ignored file such as ".env" for a missing one.
    const inside = await lookIn(place, anywhere(`${pattern}/**`), signal, filesIn);
    if (inside.length > 0) return textResult("Only folders match: `read` lists them.");
    found = standing(await ignoredFiles(place, anywhere(pattern), signal));
    if (found.length === 0) return textResult("No files found.");
  }
  found.sort((a, b) => b.changed - a.changed || (a.file < b.file ? -1 : 1));
  const lines = found.slice(0, MAX_FILES).map(({ file }) => shown(file, base));
  if (found.length > MAX_FILES) lines.push(`[${found.length - MAX_FILES} more files]`);
  if (areIgnored) lines.push("[ignored by git]");
  return textResult(lines.join("\n"));
}

async function filesIn(place: Place, pattern: string, signal: AbortSignal): Promise<string[]> {
  const names = await listed(place, ["-coz", "--", ...pathsOf(pattern)], signal);
  return names.split("\0").flatMap((name) => (name === "" ? [] : [join(place.folder, name)]));
}

function standing(files: readonly string[]) {
  return [...new Set(files)].flatMap((file) => {
    const status = statusOf(file);
    return status?.isFile() ? [{ file, changed: status.mtimeMs }] : [];
  });
}

/** Undefined also for a link that leads in a circle or to a place that is closed to the person. */
function statusOf(file: string): Stats | undefined {
  try {
    return statSync(file);
  } catch {
    return undefined;
  }
}

/** Empty for a folder outside of repositories, where git can't say it. */
const ignoredFiles = (place: Place, pattern: string, signal: AbortSignal) =>
  filesIn({ ...place, kind: "ignored" }, pattern, signal).catch(() => []);

/** Lists files without reading them. Git only does so for a repository: a plain folder gets an empty one elsewhere. */
async function listed({ folder, kind }: Place, words: string[], signal: AbortSignal): Promise<string> {
  const all = ["ls-files", ...(kind === "ignored" ? [] : ["--exclude-standard"]), ...words];
  if (kind !== "plain") return git(all, folder, signal);
  const empty = mkdtempSync(join(tmpdir(), "search-"));
  try {
    for (const part of ["objects", "refs"]) mkdirSync(join(empty, part));
    writeFileSync(join(empty, "HEAD"), "ref: refs/heads/main\n");
    return await git([`--git-dir=${empty}`, "--work-tree=.", ...all], folder, signal);
  } finally {
    rmSync(empty, { recursive: true, force: true });
  }
}

/** The files that are too large to be searched. */
async function largeFiles(place: Place, paths: string[], signal: AbortSignal): Promise<string[]> {
  // A repository only has such files itself if its attributes say that they are stored elsewhere.
  const hasOwn = place.kind === "repository" && (await hasAttributes(place, signal));
  const which = hasOwn ? "-coz" : "-oz";
  const names = (await listed(place, [which, "--", ...paths], signal)).split("\0").filter(Boolean);
  return names.filter((name) => {
    const size = statusOf(join(place.folder, name))?.size ?? 0;
    return size > MAX_SEARCHED_BYTES;
  });
}

export async function searchText(args: JsonRecord, surroundings: CallSurroundings): Promise<ToolResult> {
  const { signal } = surroundings;
  const { base, place } = placeOf(args.path, surroundings);
  const text = String(args.pattern);
  const western = inWesternBytes(text);
  const notes = new Set<string>();
  const names = anywhere(String(args.files ?? "**"));
  const look: Look<Hit> = async (one, files) => {
    const paths = one.name ? [`:(literal)${one.name}`] : pathsOf(files);
    const large = await largeFiles(one, paths, signal);
    if (large.length > 0) notes.add(`[not searched, since they are too large: ${namesOf(large, one, base)}]`);
    paths.push(...large.map((name) => `:(exclude,literal)${name}`));
    const how = one.kind === "repository" ? ["--untracked"] : outside(one.kind);
    const search = {
      base,
      how,
      paths,
      folder: one.folder,
      ignoresCase: args.ignore_case === true,
      signal,
      notes,
    };
    const looks = [hitsOf(text, UTF8_LOCALE, search), hitsInUtf16(text, search)];
    // Also search files in an older encoding, in which an accented letter is one byte.
    if (western) looks.push(hitsOf(western, "C", search));
    if (one.kind === "repository") {
      const hidden = { ...search, how: ["-a"], paths: withoutDiff(paths), notes: new Set<string>() };
      const hitsThere = async () =>
        (await hasAttributes(one, signal)) ? hitsOf(text, UTF8_LOCALE, hidden) : [];
      // Some versions of git can't choose files by attribute.
      looks.push(hitsThere().catch(() => []));
    }
    return (await Promise.all(looks)).flat();
  };
  const found = await lookIn(place, names, signal, look, { goesInside: true });
  const hits = [...new Set(found.map(({ file, rest }) => `${shown(file, base)}:${rest}`))];
  if (hits.length === 0) {
    // The model might take a wrong pattern for a proof that nothing uses a function.
    const searched = args.files && !place.name ? await lookIn(place, names, signal, filesIn) : undefined;
    if (searched?.length === 0)
      return textResult(`No file here matches "${args.files}", ignored ones aside.`);
    if (text.includes("\\n")) notes.add("[each line is searched by itself, so `\\n` matches nowhere]");
    if (text.includes("\\|")) notes.add("[`\\|` stands for the sign itself: alternatives are written `a|b`]");
    return textResult(["No matches.", ...notes].join("\n"));
  }
  let size = 0;
  const fitting = hits.filter((hit, index) => {
    size += hit.length;
    return index < MAX_HITS && size <= MAX_CHARACTERS;
  });
  if (fitting.length < hits.length) {
    fitting.push("[more matches left out: search for less, or in fewer files]");
  }
  return textResult([...fitting, ...notes].join("\n"));
}

/**
 * Whether the repository has rules that may hide texts from git's searches. Git is asked again when its index has
 * changed.
 */
async function hasAttributes({ folder }: Place, signal: AbortSignal): Promise<boolean> {
  if (existsSync(join(folder, ".gitattributes"))) return true;
  // In a separate working copy or a submodule the index lies elsewhere, so git is always asked.
  const stamp = statusOf(join(folder, ".git", "index"))?.mtimeMs;
  const known = attributes.get(folder);
  if (known && known.stamp === stamp) return known.has;
  const has = (await git(["ls-files", "-z", "--", ":(top,glob)**/.gitattributes"], folder, signal)) !== "";
  if (stamp !== undefined) attributes.set(folder, { stamp, has });
  return has;
}
const attributes = new Map<string, { stamp: number; has: boolean }>();

interface TextSearch {
  base: string;
  /** Which files git searches. */
  how: string[];
  paths: string[];
  folder: string;
  ignoresCase: boolean;
  signal: AbortSignal;
  /** What the model has to know about files that were not searched. */
  notes: Set<string>;
}

interface Hit {
  file: string;
  /** The line's number and text. */
  rest: string;
}

/** Returns at most one more hit than is shown. */
async function hitsOf(pattern: string, locale: string, search: TextSearch): Promise<Hit[]> {
  const { base, folder, notes, how, paths, signal } = search;
  let { hits, complaint, failed } = await matchingLines(pattern, "P", locale, search);
  // Some versions of git only support extended regular expressions.
  if (complaint.includes("USE_LIBPCRE"))
    ({ hits, complaint, failed } = await matchingLines(pattern, "E", locale, search));
  if (GIVEN_UP.test(complaint)) {
    const listed = await git(
      ["grep", "-lzIP", ...how, "-e", LONG_LINE, "--", ...paths],
      folder,
      signal,
    ).catch(() => "");
    const names = listed.split("\0").slice(0, -1);
    if (names.length > 0) {
      const others = [...paths, ...names.map((name) => `:(exclude,literal)${name}`)];
      ({ hits, complaint, failed } = await matchingLines(pattern, "P", locale, { ...search, paths: others }));
      const files = namesOf(names, search, base);
      notes.add(`[not searched, since their lines are too long for this pattern: ${files}]`);
    }
  }
  if (failed && hits.length === 0) throw new Error(complaint);
  if (complaint) notes.add(`[not everything was searched: ${complaint.slice(0, MAX_LINE)}]`);
  return hits;
}

/** Git takes texts in UTF-16 for binary, so it searches copies of them. */
async function hitsInUtf16(pattern: string, search: TextSearch): Promise<Hit[]> {
  const { base, folder, how, notes, paths, signal } = search;
  const words = ["grep", "-alzP", ...how, "-e", UTF16_MARK, "--", ...paths];
  const names = (await git(words, folder, signal).catch(() => "")).split("\0").filter(Boolean);
  if (names.length === 0) return [];
  const copies = mkdtempSync(join(tmpdir(), "search-"));
  const unread: string[] = [];
  try {
    for (const name of names) {
      mkdirSync(dirname(join(copies, name)), { recursive: true });
      try {
        writeFileSync(join(copies, name), readTextFile(join(folder, name)).text);
      } catch {
        unread.push(name);
      }
    }
    if (unread.length > 0)
      notes.add(`[not searched, since they can't be read: ${namesOf(unread, search, base)}]`);
    const hits = await hitsOf(pattern, UTF8_LOCALE, {
      ...search,
      ...{ base: copies, folder: copies },
      how: ["--no-index"],
      paths: [],
    });
    return hits.map(({ file, rest }) => ({ file: join(folder, relative(copies, file)), rest }));
  } finally {
    rmSync(copies, { recursive: true, force: true });
  }
}

function namesOf(names: readonly string[], { folder }: { folder: string }, base: string): string {
  const files = names.slice(0, MAX_NAMES).map((name) => shown(join(folder, name), base));
  return [...files, ...(names.length > MAX_NAMES ? ["…"] : [])].join(", ");
}

async function matchingLines(pattern: string, kind: "P" | "E", locale: string, search: TextSearch) {
  const { how, paths, folder, ignoresCase, signal } = search;
  // Git takes each line as a pattern of its own.
  const expression = kind === "P" ? pattern.replace(/^|\n/g, (start) => start + ANY_LINE_END) : pattern;
  const words = [
    `-znI${kind}`,
    "--column",
    ...how,
    ...(ignoresCase ? ["-i"] : []),
    "-e",
    expression,
    "--",
    ...paths,
  ];
  const { program, args, env } = gitIn(folder, ["grep", ...words]);
  const child = spawn(program, args, {
    ...{ cwd: folder, env: { ...env, LC_ALL: locale }, signal, stdio: ["ignore", "pipe", "pipe"] },
  });
  const hits: Hit[] = [];
  let complaint = "";
  child.stderr.on("data", (text) => {
    complaint += text;
  });
  const ended = new Promise<number | null>((done, reject) => child.on("error", reject).on("close", done));
  // An error is reported by `await ended`, after the lines so far were read.
  ended.catch(() => {});
  // Reads each byte as one character, since the encoding may differ between files.
  child.stdout.setEncoding("latin1");
  for await (const line of createInterface({ input: child.stdout })) {
    const [name = "", number, column, ...text] = line.split("\0").map((part) => Buffer.from(part, "latin1"));
    // The line contained a carriage return, and this is its rest.
    if (number === undefined) continue;
    // Git also reads what it finds where a link has taken the place of a folder.
    if (!isInsideProject(name.toString(), folder)) continue;
    const said = aroundMatch(Buffer.concat(text), Number(column) - 1);
    hits.push({ file: join(folder, name.toString()), rest: `${number}: ${said}` });
    if (hits.length > MAX_HITS) break;
  }
  child.kill();
  // Readline may have left it paused, and git's end is only told once all was read.
  child.stdout.resume();
  // Git answers 1 when nothing matches, also if it could not look into a folder.
  const failed = Number(await ended) > 1;
  return { hits, failed, complaint: complaint.replaceAll(ANY_LINE_END, "").trim() };
}

/** The part of a long line with the match, which begins at this byte. */
function aroundMatch(line: Buffer, match: number): string {
  const text = fileText(line);
  if (text.length <= MAX_LINE) return text;
  const start = Math.max(0, fileText(line.subarray(0, match)).length - MAX_LINE / 2);
  const end = start + MAX_LINE;
  return `${start > 0 ? "…" : ""}${text.slice(start, end)}${end < text.length ? "…" : ""}`;
}

type Look<Found> = (place: Place, pattern: string, signal: AbortSignal) => Promise<Found[]>;

interface LookOptions {
  /** Set if `look` itself also searches the repositories in a folder that belongs to none. */
  goesInside?: boolean;
}

/** Most places are repositories, so the search begins before git has confirmed it. */
async function lookIn<Found>(
  place: Place,
  pattern: string,
  signal: AbortSignal,
  look: Look<Found>,
  options: LookOptions = {},
) {
  const guess = everywhere(place, pattern, signal, look, options);
  guess.catch(() => {});
  const kind = await kindOf(place, signal);
  return kind === place.kind ? guess : everywhere({ ...place, kind }, pattern, signal, look, options);
}

/** Searches a place and the repositories inside it, whose files the outer git doesn't list. */
async function everywhere<Found>(
  place: Place,
  pattern: string,
  signal: AbortSignal,
  look: Look<Found>,
  { goesInside = false }: LookOptions = {},
): Promise<Found[]> {
  const mayLackSome = !place.name && (place.kind === "repository" || !goesInside);
  const [own, names] = await Promise.all([
    look(place, pattern, signal),
    mayLackSome ? listed(place, ["-cosz"], signal) : "",
  ]);
  const inner = names.split("\0").flatMap((line) => {
    const name = /^160000 \S+ \d\t(.+)$/s.exec(line)?.[1] ?? /^(.+)\/$/s.exec(line)?.[1];
    const part = name && partBelow(pattern, name);
    const folder = join(place.folder, name ?? "");
    // In place of a repository there may be a link, also to this one or to a folder elsewhere.
    if (!part || !existsSync(join(folder, ".git")) || realpathSync(folder) !== folder) return [];
    return [everywhere({ folder, kind: "repository" }, part, signal, look)];
  });
  return [...own, ...(await Promise.all(inner)).flat()];
}

/** The part of a pattern that applies inside a folder: for "src/lib", all of "src/**" and nothing of "doc/*". */
function partBelow(pattern: string, folder: string): string | undefined {
  const parts = choices(pattern).flatMap((one) => restsBelow(one.split("/"), folder.split("/")));
  return parts.length > 1 ? `{${parts.join(",")}}` : parts[0];
}

function restsBelow(steps: readonly string[], [name, ...names]: readonly string[]): string[] {
  const [step = "", ...rest] = steps;
  if (name === undefined) return [steps.join("/")];
  if (rest.length === 0 && step !== "**") return [];
  if (step === "**") return [...restsBelow(steps, names), ...restsBelow(rest, [name, ...names])];
  const letters = step
    .replace(/[\\^$.+()[\]{}|]/g, "\\$&")
    .replace(/\*+/g, ".*")
    .replaceAll("?", ".");
  return new RegExp(`^${letters}$`, "s").test(name) ? restsBelow(rest, names) : [];
}

function placeOf(path: unknown, { cwd }: CallSurroundings): { base: string; place: Place } {
  // Git doesn't follow links.
  const [base, target] = [realpathSync(cwd), realpathSync(fileAt(String(path ?? "."), cwd))];
  const isFolder = statSync(target).isDirectory();
  const folder = isFolder ? target : dirname(target);
  return { base, place: { folder, name: isFolder ? undefined : basename(target), kind: "repository" } };
}

async function kindOf({ folder, name = "." }: Place, signal: AbortSignal): Promise<Place["kind"]> {
  try {
    await git(["check-ignore", "-q", name], folder, signal);
    return "ignored";
  } catch (error) {
    const { code } = error as { code?: unknown };
    if (code === "ENOENT") throw new Error("Searching takes git, which is missing here: use a command.");
    return code === 1 ? "repository" : "plain";
  }
}

/** A repository's settings may claim the files of any other folder. */
const gitIn = (folder: string, words: string[]) =>
  quietGit([`--work-tree=${resolveRepoRoot(folder)}`, ...OWN_SETTINGS, ...words]);

async function git(words: string[], cwd: string, signal: AbortSignal): Promise<string> {
  const { program, args, env } = gitIn(cwd, words);
  return (await promisify(execFile)(program, args, { cwd, env, signal, maxBuffer: MAX_LIST_BYTES })).stdout;
}

/** A plain folder may contain repositories, each with ignored files. */
const outside = (kind: Place["kind"]) => ["--no-index", ...(kind === "plain" ? ["--exclude-standard"] : [])];

/**
 * `git ls-files` cuts the folder that all paths have in common from the beginning of each, also from what is excluded:
 * "src/shared/text/*" would then exclude "**". This path has none in common with others, and is excluded itself.
 */
const NO_COMMON_FOLDER = ":(literal)node_modules/node_modules";

function pathsOf(pattern: string): string[] {
  const packages = pattern.includes("node_modules")
    ? []
    : [NO_COMMON_FOLDER, ":(exclude,glob)**/node_modules/**"];
  // Folders of web pages are often named "[id]", which in a pattern means one of these letters. In names that came from
  // a Mac, an accent is a character of its own.
  const patterns = choices(pattern).flatMap((one) => [
    ...new Set([one, one.replaceAll("[", "[[]"), one.normalize("NFD")]),
  ]);
  return [...patterns.map((one) => `:(glob)${one}`), ...packages];
}

/** Of these files the texts that have no diff in their repository, such as lock files. Git takes them for binary. */
const withoutDiff = (paths: string[]) => [
  ...paths.map((path) => path.replace(":(", ":(attr:-diff,")),
  ":(exclude,attr:-text)",
];

/** A pattern without a folder matches the name anywhere. */
const anywhere = (pattern: string) => (pattern.includes("/") ? pattern : `**/${pattern}`);

/** Expands `{a,b}`, which git's patterns don't support. Throws for a pattern that leaves the folder. */
function choices(pattern: string): string[] {
  const group = /\{([^{}]*)\}/.exec(pattern);
  if (!group) {
    if (/^(?:\/|\w:)|(?:^|[\\/])\.\.(?:[\\/]|$)/.test(pattern)) {
      throw new Error("A pattern must stay in its folder; name another folder in `path`.");
    }
    return [pattern];
  }
  const [whole, inner = ""] = group;
  return inner.split(",").flatMap((one) => choices(pattern.replace(whole, () => one)));
}

/** The expression for files in Windows-1252; undefined when it is the same or can't be expressed. */
function inWesternBytes(pattern: string): string | undefined {
  const letters = [...pattern].map((letter) => ({ letter, byte: westernByte(letter) }));
  if (letters.every(({ byte }) => byte < 0x80) || letters.some(({ byte }) => byte < 0)) return undefined;
  return letters.map(({ letter, byte }) => (byte < 0x80 ? letter : `\\x${byte.toString(16)}`)).join("");
}

/**
 * A search that ignores case needs a UTF-8 locale to match "É" with "é". This one is always installed; the person's own
 * may be missing in a container, or on a server that was told of it over SSH.
 */
const UTF8_LOCALE = process.platform === "darwin" ? "en_US.UTF-8" : "C.UTF-8";

function shown(file: string, base: string): string {
  return relative(base, file).replaceAll("\\", "/");
}
