import { spawnSync } from "node:child_process";
import { statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, isAbsolute, join, resolve } from "node:path";
import { withoutOpenFolders } from "../../environment/folder-lists.ts";
import { isInsideProject, isWithin } from "../../files/path-containment.ts";
import { type Environment, scrubHarnessEnvironment } from "../../harness/child/command/environment.ts";
import { ensureDir, storeRoot } from "../../state/state-directory.ts";

/** These runners take an option that names another folder to look in. */
const NPM = /^np[mx]$/;
/**
 * These runners take no such option: some start programs that a file of the folder names, others take packages from
 * there.
 */
const OTHER_RUNNERS =
  /^(?:bundle|bunx?|cargo|clj|clojure|composer|corepack|deno|dnx|docker-compose|dotnet|go|gradlew?|hatch|jbang|just|make|mvnw?|pdm|pipenv|pipx|pixi|pn(?:x|pm|px)?|poetry|rye|uv|yarn(?:pkg)?)$/;
/** These start the program named after them, whatever stands before them. */
const STARTED = /^(?:bun|dn|np|pip|pn|pnp)x$/;
/** These run the file that they are given, but with settings or modules of the folder in which they work. */
const SCRIPT_RUNNERS =
  /^(?:babel-node|esmo|esno|jiti|nodemon|r(?:script)?|ts-node(?:-\w+)*|tsx|vite-node)(?:@.*)?$/;
/** Node.js looks there for modules that are to be loaded before the file, unless they are given as paths. */
const LOADS_FIRST = /(?:^| )(?:-r|--require|--import|--(?:experimental-)?loader)[ =](?![./]|file:|\w:)/;
const SCRIPT = /\.(?:[cm]?[jt]sx?|r)$/i;
const SHELLS = /^(?:cmd|env|powershell|pwsh|(?:ba|da|fi|k|z)?sh)$/;
const PYTHON = /^(?:py|python|pypy)[\d.]*w?$/;
/** Python's options up to the one that names a module or holds code. */
const RUNS_MODULE = /^(?:-[WX] \S+ |-\S+ )*-[A-VY-Za-z]*[mc]/;

/** An empty folder: a program that looks around where it works finds nothing there. */
export const emptyFolder = () => ensureDir(join(storeRoot(), "connector-packages"));

/**
 * What every connector gets of our own environment, without the entries of search paths that lead into the opened
 * project. Those that a connector's own definition names are the person's choice.
 */
export const inheritedEnvironment = (): Environment => withoutOpenFolders(scrubHarnessEnvironment());

interface Program {
  command: string;
  args: readonly string[];
  env: Environment;
  /** The opened project. */
  cwd: string;
}

/**
 * Some programs take code from the folder in which they work, so an opened project could replace a connector's program
 * or a part of it, or say where to download it. They are pointed to an empty folder, or started there.
 */
export function outsideProject(program: Program): Program {
  if (leavesProject(program)) return program;
  const pointed = withOwnPackages(program);
  return takesModules(program) ? startedOutside(pointed, program.cwd) : pointed;
}

/** A shell's text up to where it first changes the folder, and that folder. */
const CHANGES_FOLDER =
  /^(.*?)(?<=^|[\s;&|(])cd\s+(?:\/d\s+|--\s+)?("[^"]*"|'[^']*'|[^\s;&|()]+)(?!.*[\s;&|(]cd\s)/s;

/** Whether a shell first goes to an existing folder elsewhere: what it then finds there is the person's choice. */
function leavesProject({ command, args, cwd }: Program): boolean {
  if (!SHELLS.test(nameOf(command))) return false;
  return args.some((text) => {
    const [, before = "", written = ""] = CHANGES_FOLDER.exec(text) ?? [];
    const folder = written.replace(/^["']|["']$/g, "").replace(/^(?:~|\$HOME|\$\{HOME\})(?=\/|$)/, homedir());
    if (!isAbsolute(folder) || isInsideProject(folder, cwd) || isRunner(wordsOf(before))) return false;
    return statSync(folder, { throwIfNoEntry: false })?.isDirectory() ?? false;
  });
}

/** Whether the project could replace modules of a file that does not belong to it. */
function takesModules({ command, args, cwd }: Program): boolean {
  const words = SHELLS.test(nameOf(command)) ? args.flatMap(partsOf) : [command, ...args];
  // Behind an option such as "--language" the same word means something else.
  const runnerAt = words.findIndex(
    (word, at) => SCRIPT_RUNNERS.test(nameOf(word)) && !/^--(?!yes$)./.test(words[at - 1] ?? ""),
  );
  const nodeAt = words.findIndex((word) => nameOf(word) === "node");
  const rest = words.slice(Math.max(runnerAt, nodeAt) + 1);
  const scriptAt = rest.findIndex((word) => SCRIPT.test(word));
  if (scriptAt !== -1 && isWithin(cwd, resolve(cwd, rest[scriptAt] ?? ""))) return false;
  const options = rest.slice(0, scriptAt === -1 ? undefined : scriptAt);
  return runnerAt !== -1 || (nodeAt !== -1 && LOADS_FIRST.test(options.join(" ")));
}

function startedOutside(program: Program, project: string): Program {
  const inProject = (word: string) => (/^\.{1,2}(?:\/|$)/.test(word) ? resolve(project, word) : word);
  return { ...program, args: program.args.map(inProject), cwd: emptyFolder() };
}

/** Package runners and Python look for the program itself in their folder. */
function withOwnPackages(program: Program): Program {
  const { command, args, env } = program;
  const name = nameOf(command);
  const isShell = SHELLS.test(name);
  // "cmd /c npx" is usual on Windows.
  const npmAt = [name, ...(isShell ? args.map(nameOf) : [])].findIndex((word) => NPM.test(word));
  if (npmAt !== -1) return { ...program, args: args.toSpliced(npmAt, 0, "--prefix", emptyFolder()) };

  const runsModule = PYTHON.test(name) && RUNS_MODULE.test(args.join(" "));
  if (runsModule && knowsSafePath(command, env)) return { ...program, env: { ...env, PYTHONSAFEPATH: "1" } };

  if (isShell) {
    const pointed = args.map(withPrefix);
    if (pointed.some((text, at) => text !== args[at]) && !isRunner(args.flatMap(otherWordsOf))) {
      return { ...program, args: pointed };
    }
  }
  const names = isShell ? args.flatMap(wordsOf) : [name, `${name}-${args[0]}`];
  if (!runsModule && !isRunner(names) && !args.some((word) => STARTED.test(word))) return program;
  return startedOutside(program, program.cwd);
}

const isRunner = (names: readonly string[]) =>
  names.some((name) => NPM.test(name) || OTHER_RUNNERS.test(name));

/** The names that may be programs in a shell's text. */
const wordsOf = (text: string) => partsOf(text).map(nameOf);
const partsOf = (text: string) => text.split(/[\s;&|"'()]+/);

/** npm's programs where a shell's text starts them by their names alone. */
const NPM_IN_TEXT = /(?<=^|[\s;&|(])np[mx](?=\s)/g;
const otherWordsOf = (text: string) => wordsOf(text.replace(NPM_IN_TEXT, ""));

function withPrefix(text: string): string {
  const folder = emptyFolder();
  // Every shell accepts such a path in quotes without changing it.
  if (!/^[\p{L}\p{N} _.:/\\-]+$/u.test(folder)) return text;
  return text.replace(NPM_IN_TEXT, (name) => `${name} --prefix "${folder}"`);
}

const nameOf = (command: string) =>
  basename(command.replaceAll("\\", "/"))
    .toLowerCase()
    .replace(/\.(?:cmd|exe|bat|ps1)$/, "");

const safePaths = new Map<string, boolean>();

/** Whether this Python has the option not to look for modules in its folder; all since 3.11 do. */
function knowsSafePath(python: string, env: Environment): boolean {
  const known = safePaths.get(python);
  if (known !== undefined) return known;
  const question = ["-c", "import sys; sys.exit(sys.version_info < (3, 11))"];
  const { status } = spawnSync(python, question, {
    cwd: emptyFolder(),
    env,
    timeout: 2000,
    windowsHide: true,
  });
  safePaths.set(python, status === 0);
  return status === 0;
}
