import { statSync } from "node:fs";
import { win32 } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { windowsFolders } from "../../environment/folder-lists.ts";
import type { Environment } from "../../harness/child/command/environment.ts";

const DEFAULT_PATHEXT = ".COM;.EXE;.BAT;.CMD";
/** Characters that the command processor would not read as plain text. */
const CMD_UNSAFE = /["%!\r\n]/;

interface ResolvedCommand {
  command: string;
  args: string[];
  /** The arguments are one finished line: Node.js must not quote it. */
  verbatim?: true;
}

/**
 * The program and arguments that start a command on this system: Windows neither searches for scripts nor runs them
 * itself.
 */
export function resolveCommand(
  command: string,
  args: readonly string[],
  env: Environment,
  { platform = process.platform, isFile = isExistingFile } = {},
): ResolvedCommand {
  if (platform !== "win32") return { command, args: [...args] };
  const found = findWindowsExecutable(command, env, isFile);
  if (!/\.(?:cmd|bat)$/i.test(found)) return { command: found, args: [...args] };
  const words = [found, ...args];
  if (words.some((word) => CMD_UNSAFE.test(word))) {
    throw new Error(
      t(
        "Argumentos de um comando .cmd não podem conter aspas duplas, %, ! ou quebras de linha.",
        "Arguments of a .cmd command cannot contain double quotes, %, ! or line breaks.",
      ),
    );
  }
  const line = `"${words.map(quoteWindowsArgument).join(" ")}"`;
  return { command: env.ComSpec || "cmd.exe", args: ["/d", "/s", "/c", line], verbatim: true };
}

/**
 * The first match on the search path. The answer is a full path even when there is none: for a bare name Windows
 * looks first in the folder where the program will work, and a project must not bring one.
 */
function findWindowsExecutable(command: string, env: Environment, isFile: (path: string) => boolean): string {
  const extensions = (env.PATHEXT || DEFAULT_PATHEXT)
    .split(";")
    .filter((extension) => extension !== "")
    .flatMap((extension) => [extension, extension.toLowerCase()]);
  const hasExtension = /\.[^\\/.]+$/.test(command);
  const isBare = !win32.isAbsolute(command) && !/[\\/]/.test(command);
  const folders = isBare ? windowsFolders(env) : [""];
  const places = folders
    .map((folder) => (folder === "" ? command : win32.join(folder, command)))
    // Beside "npx.cmd" there is an "npx" for other systems, which Windows can't start.
    .flatMap((file) => (hasExtension ? [file] : [...new Set(extensions.map((end) => file + end)), file]));
  return places.find(isFile) ?? places[0] ?? command;
}

/** A backslash at the end would escape the quote. */
const quoteWindowsArgument = (word: string) => `"${word.replace(/\\+$/, "$&$&")}"`;

function isExistingFile(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
}
