import { execFile } from "node:child_process";
import { existsSync, readdirSync } from "node:fs";
import { join, resolve } from "node:path";
import { promisify } from "node:util";
import { canonicalPath } from "../files/path-containment.ts";
import { quietGit } from "../git/command/run-git.ts";
import { SUBCOMMAND_BINARIES } from "./patterns/programs.ts";
import { resolveRepoRoot } from "./repository-root.ts";

const LIMIT_MS = 5000;
/** Repositories inside this one that are checked; more would take too long. */
const MAX_REPOSITORIES = 32;

/** Settings that git, common tools and people write into a repository. None of them starts a program. */
const HARMLESS = new RegExp(
  [
    "^core\\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks)$",
    "^core\\.(?:autocrlf|eol|safecrlf|quotepath|longpaths|abbrev|untrackedcache|fscache|whitespace)$",
    "^core\\.(?:sparsecheckout|sparsecheckoutcone|commitgraph|multipackindex|commentchar)$",
    "^index\\.(?:sparse|version|skiphash|threads)$",
    "^extensions\\.(?:worktreeconfig|objectformat|refstorage|partialclone)$",
    "^remote\\..*\\.(?:url|pushurl|fetch|tagopt|prune|promisor|partialclonefilter|gh-resolved)$",
    "^submodule\\..*\\.(?:url|active)$",
    "^lfs\\.(?:repositoryformatversion|.*\\.(?:access|locksverify))$",
    "^branch\\.(?:autosetupmerge|autosetuprebase|sort)$",
    // Tools note things about a branch under names with a hyphen, which git's own never have.
    "^branch\\..*\\.(?:remote|pushremote|merge|rebase|description|[a-z]+-[a-z-]+)$",
    "^user\\.(?:name|email|signingkey|useconfigonly)$",
    "^pull\\.(?:ff|rebase)$",
    "^push\\.(?:default|followtags|autosetupremote)$",
    "^fetch\\.(?:prune|prunetags|parallel|writecommitgraph)$",
    "^merge\\.(?:ff|conflictstyle|renamelimit)$",
    "^diff\\.(?:algorithm|colormoved|mnemonicprefix|noprefix|renamelimit|renames)$",
    "^(?:blame\\.ignorerevsfile|commit\\.template|http\\.postbuffer|rerere\\.enabled)$",
    "^maintenance\\.(?:auto|strategy)$",
    "^gui\\.(?:geometry|wmstate)$",
    "^gitflow\\.(?:branch|prefix)\\.\\w+$",
    "^rebase\\.(?:autosquash|autostash|updaterefs)$",
    "^color\\.(?:ui|(?:branch|diff|status)(?:\\..*)?)$",
    "^status\\.(?:aheadbehind|branch|relativepaths|renames|short|showuntrackedfiles)$",
    "^log\\.(?:abbrevcommit|date|decorate|follow|mailmap)$",
    "^gc\\.(?:auto|autodetach|autopacklimit|pruneexpire|reflogexpire|reflogexpireunreachable)$",
    // Allowed here, since hooks and folder are checked themselves.
    "^core\\.(?:hookspath|worktree)$",
  ].join("|"),
  "is",
);

/** Settings that are harmless with these values. */
const HARMLESS_VALUES = [
  // Git has many hints, and tells people how to switch each of them off.
  /^advice\.\w+=(?:true|false)$/,
  // What `git lfs install` writes.
  /^filter\.lfs\.(?:required=true|clean=git-lfs clean -- %f)$/,
  /^filter\.lfs\.(?:smudge=git-lfs smudge (?:--skip )?-- %f|process=git-lfs filter-process(?: --skip)?)$/,
];

const isHarmless = ({ name, value }: Setting) =>
  HARMLESS.test(name) || HARMLESS_VALUES.some((known) => known.test(`${name}=${value}`));

/** Commands that at most update git's index, which runs only one hook. */
const CALLS_ONE_HOOK =
  /^git (?:--\S+ )*(?:status|diff|log|show|blame|ls-files|rev-parse|add|mv|rm)\b|^gh (?:status\b|\S+ (?:list|view|status|checks|diff)\b)/;
// File systems without letter case also find it under other spellings.
const THAT_HOOK = /^post-index-change(?:\.exe)?$/i;

/** A repository on another machine: an address, or a host followed by a path. */
const FAR_AWAY = /^(?:https?|ssh|git):\/\/|^[^\\/:]{2,}:(?!:|\/\/)/;

/** Whether the command reads the settings of the folder's repository. */
export const asksRepository = (command: string) => SUBCOMMAND_BINARIES.has(command.split(/[ \t]+/)[0] ?? "");

/**
 * Whether the command may start a program just because the repository in this folder, or one inside it, names it: a
 * monitor, a filter, a signature check or a hook. Even `git status` and `git log` can.
 */
export async function mayStartPrograms(command: string, folder: string): Promise<boolean> {
  let places: string;
  try {
    places = await placesOf(folder);
  } catch (error) {
    // Status 128: git finds no repository that it trusts, so it starts nothing.
    return (error as { code?: unknown }).code !== 128;
  }
  try {
    return await namesPrograms(folder, places, CALLS_ONE_HOOK.test(command.split(/[ \t]+/).join(" ")));
  } catch {
    return true;
  }
}

const placesOf = (folder: string) =>
  git(folder, "rev-parse", "--is-inside-work-tree", "--show-cdup", "--git-path", "hooks");

async function namesPrograms(folder: string, places: string, onlyReads: boolean): Promise<boolean> {
  const [isInside, up = "", hooks = ""] = places.split(/\r?\n/);
  // Git's own folder, or one that looks like it, is not a project: be careful.
  if (isInside !== "true") return true;
  const root = resolve(folder, up);
  if (canonicalPath(root) !== canonicalPath(resolveRepoRoot(folder))) return true;
  const settings = await settingsOf(folder);
  const own = settings.filter(({ isOwn }) => isOwn);
  if (!own.every(isHarmless)) return true;
  // Where files are still missing, git fetches them as it reads.
  const oneHook = onlyReads && own.every((setting) => laterSource(setting) === undefined);
  if (!oneHook && writesNearby(own)) return true;

  // The person may have configured hooks for all repositories.
  const place = settings.findLast(({ name }) => name === "core.hookspath");
  const arePersons = place && !place.isOwn && /^(?:[\\/~]|[a-z]:)/i.test(place.value);
  const hooksFound = arePersons ? [] : hooksIn(resolve(folder, hooks));
  if (oneHook ? hooksFound.some((name) => THAT_HOOK.test(name)) : hooksFound.length > 0) return true;

  const files = await git(root, "ls-files", "--stage", "-z");
  const inside = files
    .split("\0")
    .filter((entry) => entry.startsWith("160000 "))
    .map((entry) => join(root, entry.slice(entry.indexOf("\t") + 1)))
    .filter((path) => existsSync(join(path, ".git")));
  if (inside.length > MAX_REPOSITORIES) return true;
  const named = await Promise.all(
    inside.map(async (path) => namesPrograms(path, await placesOf(path), onlyReads)),
  );
  return named.includes(true);
}

interface Setting {
  name: string;
  value: string;
  /** The setting comes from the repository itself. */
  isOwn: boolean;
}

/** All settings that git uses in this folder. */
async function settingsOf(folder: string): Promise<Setting[]> {
  const listed = await git(folder, "config", "--list", "--show-scope", "-z");
  const pieces = listed.split("\0").values();
  const settings: Setting[] = [];
  for (const scope of pieces) {
    const [name = "", ...value] = (pieces.next().value ?? "").split("\n");
    const isOwn = scope === "local" || scope === "worktree";
    if (name !== "") settings.push({ name, value: value.join("\n"), isOwn });
  }
  return settings;
}

/** Whether a push or fetch may use a repository on this machine, whose own hooks would run. */
function writesNearby(settings: readonly Setting[]): boolean {
  const isRemote = (remote: string) => settings.some(({ name }) => name === `remote.${remote}.url`);
  return settings.some((setting) => {
    const { name, value } = setting;
    if (/^remote\..*url$/.test(name)) return !FAR_AWAY.test(value);
    const source = /^branch\..*remote$/.test(name) ? value : laterSource(setting);
    return source !== undefined && source !== "." && !isRemote(source);
  });
}

/** The remote from which git fetches missing files of a partial clone. */
function laterSource({ name, value }: Setting): string | undefined {
  if (name === "extensions.partialclone") return value;
  return /^remote\.(.*)\.(?:promisor|partialclonefilter)$/.exec(name)?.[1];
}

function hooksIn(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder).filter((name) => !name.endsWith(".sample")) : [];
}

async function git(folder: string, ...args: string[]): Promise<string> {
  // Without the quiet arguments, which would hide the repository's own settings. These commands start nothing by them.
  const { program, env } = quietGit([], false, process.env);
  const options = { cwd: folder, env, timeout: LIMIT_MS, windowsHide: true, maxBuffer: 64 * 1024 * 1024 };
  return (await promisify(execFile)(program, args, options)).stdout;
}
