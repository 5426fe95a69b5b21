import { homedir } from "node:os";
import { delimiter, isAbsolute, win32 } from "node:path";

// In these lists, a relative or empty entry means the folder in which a program works: here that is an opened project,
// which may bring a "git" or a library of its own. `LD_LIBRARY_PATH=/opt/lib:$LD_LIBRARY_PATH` often leaves an empty one.

/** Where the system looks for programs and their libraries. */
const OF_PROGRAMS = ["PATH", "LD_LIBRARY_PATH", "DYLD_LIBRARY_PATH", "DYLD_FALLBACK_LIBRARY_PATH"];
/** Where languages look for modules. */
const OF_MODULES = ["PYTHONPATH", "PERL5LIB", "RUBYLIB", "NODE_PATH"];

/** The absolute folders of such lists, each once. Shells also find programs in "~/bin". */
export function absoluteFolders(...lists: readonly string[]): string {
  const folders = lists.join(delimiter).split(delimiter);
  const named = folders.map((folder) => folder.replace(/^~(?=\/)/, homedir()));
  // On Windows some stand in quotes.
  return [...new Set(named.filter((folder) => isAbsolute(folder.replace(/^"/, ""))))].join(delimiter);
}

/** Where Windows looks for programs, without the folder in which they work. */
export const windowsFolders = ({ PATH, Path }: Readonly<NodeJS.ProcessEnv>) =>
  (PATH ?? Path ?? "").replaceAll('"', "").split(";").filter(win32.isAbsolute);

/** Keeps all programs that are started from here from taking others, or libraries, out of an opened project. */
export function leaveOutOpenFolders(): void {
  keepAbsolute(process.env, OF_PROGRAMS);
}

/** The same for one program, and for modules too: the agent's own commands may need those of the project. */
export function withoutOpenFolders(environment: Readonly<NodeJS.ProcessEnv>): NodeJS.ProcessEnv {
  const own = { ...environment };
  keepAbsolute(own, [...OF_PROGRAMS, ...OF_MODULES]);
  return own;
}

function keepAbsolute(environment: NodeJS.ProcessEnv, lists: readonly string[]): void {
  for (const name of lists) {
    const folders = absoluteFolders(environment[name] ?? "");
    // An empty list of programs would mean the present folder again.
    if (folders === "") delete environment[name];
    else environment[name] = folders;
  }
}
