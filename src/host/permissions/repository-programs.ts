import { existsSync, readdirSync, statSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { projectText } from "../files/bounded-read.ts";
import { fileStamp } from "../files/file-stamp.ts";
import { canonicalPath } from "../files/path-containment.ts";
import {
  type GitSetting,
  gitSettings,
  plainGit,
  systemName,
  wholeAnswer,
} from "../git/command/whole-answer.ts";
import { SUBCOMMAND_BINARIES } from "./patterns/programs.ts";
import { resolveRepoRoot } from "./repository-root.ts";

const LIMIT_MS = 5000;
/** Repositories inside this one that are checked, at any depth; more would take too long. */
const MAX_REPOSITORIES = 64;

/** Settings that git, common tools and people write into a repository. None of them starts a program. */
const HARMLESS = new RegExp(
  [
    "^core\\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks)$",
    "^core\\.(?:autocrlf|eol|safecrlf|quotepath|longpaths|abbrev|untrackedcache|fscache|whitespace)$",
    "^core\\.(?:sparsecheckout|sparsecheckoutcone|commitgraph|multipackindex|commentchar)$",
    "^index\\.(?:sparse|version|skiphash|threads)$",
    "^extensions\\.(?:worktreeconfig|objectformat|partialclone)$",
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
  // With an address, branches would be written into another repository.
  /^extensions\.refstorage=\w+$/,
  // Git has many hints, and tells people how to switch each of them off.
  /^advice\.\w+=(?:true|false)$/,
  /^core\.pager=(?:cat|delta|less|more)$/,
  // What `git lfs install` writes.
  /^filter\.lfs\.(?:required=true|clean=git-lfs clean -- %f)$/,
  /^filter\.lfs\.(?:smudge=git-lfs smudge (?:--skip )?-- %f|process=git-lfs filter-process(?: --skip)?)$/,
];

/**
 * Settings that start nothing for a command that only reads: most matter to those which commit, merge, ask a server or
 * write letters. Not here: `merge.*.driver`, `log.diffMerges` and `core.alternateRefsCommand`, which `git log` uses
 * with some options.
 */
const HARMLESS_TO_READERS = new RegExp(
  [
    "^(?:alias|apply|author|blame|branch|checkout|color|column|commit|committer|credential|difftool|fetch|format)\\.",
    "^(?:grep|http|i18n|include|includeif|init|mergetool|notes|pretty|pull|push|rebase|receive|remote|sendemail|stash)\\.",
    "^(?:status|submodule|svn|svn-remote|tag|url|user|versionsort)\\.",
    "^(?:bugtraq|git-town|gitbutler|github|gitreview|gui|hub)\\.",
    "^core\\.(?:askpass|attributesfile|checkstat|editor|excludesfile|notesref|sharedrepository|sshcommand)$",
    "^diff\\.(?:colormovedws|guitool|ignoresubmodules|orderfile|submodule|tool|wordregex|wserrorhighlight)$",
    "^diff\\..*\\.(?:wordregex|xfuncname)$",
    "^gpg\\.(?:format|ssh\\.allowedsignersfile)$",
    "^merge\\.(?:guitool|tool)$",
  ].join("|"),
  "s",
);
/** Such a value names no program of the repository. */
const PLAIN_VALUE = /^(?:true|false|on|off|no|auto|always|never|\d+[kmg]?)$/i;

const isHarmless = ({ name, value }: GitSetting, onlyReads: boolean) =>
  HARMLESS.test(name) ||
  HARMLESS_VALUES.some((known) => known.test(`${name}=${value}`)) ||
  (onlyReads && (PLAIN_VALUE.test(value) || HARMLESS_TO_READERS.test(name)));

/** Commands that at most update git's index, which runs only one hook. */
const CALLS_ONE_HOOK =
  /^git (?:--\S+ )*(?:status|diff|log|show|blame|ls-files|rev-parse|add|mv|rm)(?: |$)|^gh (?:status\b|\S+ (?:list|view|status|checks|diff)\b)/;
/** With these options they also open an editor, or merge files once more. */
const DOES_MORE = /^git .*\badd (?:.* )?-(?:\w*[eip]|-[eip])|^git .* --(?:rem|diff-m)/;
/**
 * Shows changes inside submodules, also those that only earlier commits contain, with the programs that these name. So
 * does `diff.submodule=diff`.
 */
const SHOWS_SUBMODULES = /^git .* --sub/;
// File systems without letter case also find it under other spellings.
const THAT_HOOK = /^post-index-change(?:\.exe)?$/i;

/** A repository on another machine: an address, or a host followed by a path. */
const FAR_AWAY = /^(?:https?|ssh|git):\/\/|^[^\\/:]{2,}:(?!:|\/\/)/;

/** Commands that speak with the remotes they name. */
const SPEAKS = /^git (push|fetch|remote (?:add|prune|set-head|show|update))\b(.*)/;
/** Options of theirs that stand alone: the word after them is no value of theirs. */
const STANDS_ALONE =
  /^-(?:[dfnpqtuv]+|-(?:all|atomic|delete|dry-run|follow-tags|force|force-with-lease|no-[a-z-]+|prune|quiet|set-upstream|tags|verbose|(?!rep)[a-z-]+=.*))$/;

/** Whether git may be among what the command starts, by itself or for GitHub's program. */
export const mayRunGit = (command: string) => /\b(?:git|gh)\b/.test(command);

/** Whether the command reads the settings of the folder's repository. */
export const asksRepository = (command: string) => SUBCOMMAND_BINARIES.has(command.split(/[ \t]+/)[0] ?? "");

/**
 * Tells of any command whether it may start a program just because the repository in this folder, or one inside it,
 * names it: a monitor, a filter, a signature check or a hook. Even `git status` and `git log` can. Also true when the
 * folder only names another one's repository. Git is asked once for all commands.
 */
export async function programStarters(folder: string): Promise<(command: string) => Promise<boolean>> {
  let places: Places;
  try {
    places = await placesOf(folder);
  } catch (error) {
    // Status 128: git finds no repository that it trusts, so it starts nothing.
    const mayStart = (error as { code?: unknown }).code !== 128;
    return async () => mayStart;
  }
  const settings = await settingsOf(folder).catch(() => undefined);
  const isAnothers = settings && !isOwnRepository(resolve(folder, places.up), places, settings);
  return async (command) => {
    const words = command.split(/[ \t]+/).join(" ");
    if (!settings || isAnothers || SHOWS_SUBMODULES.test(words) || speaksNearby(words, settings)) return true;
    const onlyReads = CALLS_ONE_HOOK.test(words) && !DOES_MORE.test(words);
    return namesPrograms(folder, places, settings, onlyReads).catch(() => true);
  };
}

/**
 * False when the ".git" of a downloaded folder leads to a repository elsewhere, whose commits a command would print.
 * Those of worktrees and submodules name the folder in turn.
 */
function isOwnRepository(
  root: string,
  { gitDir, objects }: Places,
  settings: readonly GitSetting[],
): boolean {
  const worktree = settings.findLast(({ name, isOwn }) => isOwn && name === "core.worktree")?.value;
  const file = projectText(join(gitDir, "gitdir"))?.trim();
  const named = file ? dirname(resolve(gitDir, file)) : resolve(gitDir, worktree ?? "..");
  // All worktrees of a repository share its objects.
  const usual = join(canonicalPath(file ? resolve(gitDir, "../..") : gitDir), "objects");
  return (
    canonicalPath(named) === canonicalPath(root) &&
    canonicalPath(objects) === usual &&
    !existsSync(join(usual, "info/alternates")) &&
    readdirSync(usual, { withFileTypes: true }).every((entry) => !entry.isSymbolicLink())
  );
}

interface Places {
  isInside: boolean;
  /** From the folder to the root of the working tree. */
  up: string;
  gitDir: string;
  objects: string;
  hooks: string;
  /** Holds the repositories of submodules. */
  modules: string;
  /** Where git's first versions kept remotes. */
  oldRemotes: string[];
}

async function placesOf(folder: string): Promise<Places> {
  const paths = ["objects", "hooks", "modules", "remotes", "branches"].flatMap((name) => [
    "--git-path",
    name,
  ]);
  const questions = ["--is-inside-work-tree", "--show-cdup", "--absolute-git-dir", ...paths];
  const [answer = ""] = await git(folder, "rev-parse", ...questions);
  const [isInside, up = "", ...found] = systemName(answer).slice(0, -1).split("\n");
  const [gitDir = "", objects = "", hooks = "", modules = "", ...oldRemotes] = found.map((path) =>
    resolve(folder, path),
  );
  if (oldRemotes.length !== 2) throw new Error("A path contains a line break.");
  return { isInside: isInside === "true", up, gitDir, objects, hooks, modules, oldRemotes };
}

/** `seen` has the repositories found so far: through links, one may lie inside itself. */
async function namesPrograms(
  folder: string,
  places: Places,
  settings: readonly GitSetting[],
  onlyReads: boolean,
  seen = new Set([canonicalPath(resolve(folder, places.up))]),
): Promise<boolean> {
  // Git's own folder, or one that looks like it, is not a project: be careful.
  if (!places.isInside) return true;
  const root = resolve(folder, places.up);
  if (canonicalPath(root) !== canonicalPath(resolveRepoRoot(folder))) return true;
  if (settings.findLast(({ name }) => name === "diff.submodule")?.value === "diff") return true;
  const own = settings.filter(({ isOwn }) => isOwn);
  // Where files are still missing, git fetches them as it reads.
  const oneHook = onlyReads && own.every((setting) => laterSource(setting) === undefined);
  if (!own.every((setting) => isHarmless(setting, oneHook))) return true;
  if (!oneHook && writesNearby(own)) return true;
  // Git still finds remotes in files that its first versions wrote, which may lead anywhere.
  if (!oneHook && places.oldRemotes.some((place) => filesIn(place).length > 0)) return true;

  // The person may have configured hooks for all repositories.
  const place = settings.findLast(({ name }) => name === "core.hookspath");
  const arePersons = place && !place.isOwn && /^(?:[\\/~]|[a-z]:)/i.test(place.value);
  const hooksFound = arePersons ? [] : filesIn(places.hooks);
  if (oneHook ? hooksFound.some((name) => THAT_HOOK.test(name)) : hooksFound.length > 0) return true;

  const inside = (await listedInside(root, places.gitDir))
    .map((name) => join(root, name))
    .filter((path) => existsSync(join(path, ".git")))
    .map(canonicalPath)
    .filter((path) => !seen.has(path) && seen.add(path));
  if (seen.size > MAX_REPOSITORIES) return true;
  const submodules = await Promise.all(inside.map(async (path) => ({ path, places: await placesOf(path) })));
  const known = new Set(submodules.map((submodule) => canonicalPath(submodule.places.gitDir)));
  if (!oneHook && existsSync(places.modules) && !holdsOnly(places.modules, known)) return true;
  const named = await Promise.all(
    submodules.map(async ({ path, places }) =>
      namesPrograms(path, places, await settingsOf(path), onlyReads, seen),
    ),
  );
  return named.includes(true);
}

/**
 * What git's index lists as repositories inside this one, by the index's file. Agents ask git again and again, and a
 * large project's index takes long to read.
 */
const listed = new Map<string, { stamp: string; names: string[] }>();

async function listedInside(root: string, gitDir: string): Promise<string[]> {
  const index = join(gitDir, "index");
  const stats = statSync(index, { bigint: true, throwIfNoEntry: false });
  // Before anything was added, git has no index.
  if (!stats) return [];
  const stamp = fileStamp(stats);
  const known = listed.get(index);
  if (known?.stamp === stamp) return known.names;
  const files = await git(root, "ls-files", "--stage", "-z");
  const names = files
    .filter((entry) => entry.startsWith("160000 "))
    .map((entry) => systemName(entry.slice(entry.indexOf("\t") + 1)));
  listed.set(index, { stamp, names });
  return names;
}

/** Whether a folder holds no other repositories. A fetch also asks the servers of submodules that aren't checked out. */
const holdsOnly = (folder: string, known: ReadonlySet<string>): boolean =>
  known.has(canonicalPath(folder)) ||
  readdirSync(folder, { withFileTypes: true }).every(
    (entry) => entry.isDirectory() && holdsOnly(join(folder, entry.name), known),
  );

const settingsOf = (folder: string) => gitSettings(folder, process.env, LIMIT_MS);

/**
 * Whether the command names a remote without an address in the settings. Git takes such a name for a folder, and a
 * project may contain a repository of that name, whose hooks would run.
 */
function speaksNearby(command: string, settings: readonly GitSetting[]): boolean {
  const [, verb, rest = ""] = SPEAKS.exec(command) ?? [];
  if (verb === undefined) return false;
  const words = rest.split(" ").filter(Boolean);
  const isClear =
    !verb.startsWith("remote") && words.every((word) => !word.startsWith("-") || STANDS_ALONE.test(word));
  const named = words.map((word) => word.replace(/^--rep\w*=/, "")).filter((word) => !word.startsWith("-"));
  // Where another option may have a value, any word can be the remote.
  const remotes = isClear ? named.slice(0, 1) : named;
  const usual = settings.findLast(({ name }) => name === "remote.pushdefault");
  if (remotes.length === 0 && verb === "push" && usual) remotes.push(usual.value);
  return remotes.some((remote) => !FAR_AWAY.test(remote) && !isRemote(remote, settings));
}

const isRemote = (remote: string, settings: readonly GitSetting[]) =>
  settings.some(({ name }) => name === `remote.${remote}.url`);

/** Whether a push or fetch may use a repository on this machine, whose own hooks would run. */
function writesNearby(settings: readonly GitSetting[]): boolean {
  return settings.some((setting) => {
    const { name, value } = setting;
    if (/^remote\..*url$/.test(name)) return !FAR_AWAY.test(value);
    const source = /^branch\..*remote$/.test(name) ? value : laterSource(setting);
    return source !== undefined && source !== "." && !isRemote(source, settings);
  });
}

/** The remote from which git fetches missing files of a partial clone. */
function laterSource({ name, value }: GitSetting): string | undefined {
  if (name === "extensions.partialclone") return value;
  return /^remote\.(.*)\.(?:promisor|partialclonefilter)$/.exec(name)?.[1];
}

function filesIn(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder).filter((name) => !name.endsWith(".sample")) : [];
}

/** These commands start nothing by the repository's settings. */
const git = (folder: string, ...args: string[]) => wholeAnswer(plainGit(args, process.env), folder, LIMIT_MS);
