import { homedir } from "node:os";
import { resolve } from "node:path";

// What the text of a shell command tells about the files that it writes.

interface ShellCommand {
  /** Without their quotes. */
  words: string[];
  /** The files to which its output goes. */
  outputs: string[];
  /** Where it runs, if the text leaves no doubt. */
  folder: string | undefined;
}

const WORD = /(?:"(?:\\.|[^"\\])*"|'[^']*'|\\.|[^\s;&|<>()"'\\])+/s.source;
const PIECES = new RegExp(
  `(?<![^\\s;&|()])#.*|[\\d&]?(>{1,2})(?:&[\\d-]|[&|]?\\s*(${WORD}))|(${WORD})|[;&|()\\n]`,
  "g",
);

/** What a command is given as its input: it may look like commands. */
const INPUT = /<<-?[ \t]*(["'\\]?)([\w.-]+)\1?([^\n]*)(?:\n(?:.*?\n)??\t*\2(?=\n|$)|.*)|<<.*/gs;

/** Without what the commands get as their input. While the host reads a text, it does nothing else. */
const LONGEST_SCRIPT = 32_768;

/** The single commands of a text; none if it is longer than that. */
function commandsIn(text: string, cwd: string): ShellCommand[] {
  const script = text.replace(INPUT, "$3");
  if (script.length > LONGEST_SCRIPT) return [];
  const commands: ShellCommand[] = [];
  const outside: ShellCommand["folder"][] = [];
  let folder: ShellCommand["folder"] = cwd;
  let command: ShellCommand = { words: [], outputs: [], folder };
  for (const [piece, output, file = "", word] of `${script}\n`.matchAll(PIECES)) {
    if (output) command.outputs.push(bare(file));
    else if (word) command.words.push(bare(word));
    else if (!piece.startsWith("#")) {
      commands.push(command);
      folder = folderAfter(command);
      if (piece === "(") outside.push(folder);
      if (piece === ")" && outside.length > 0) folder = outside.pop();
      command = { words: [], outputs: [], folder };
    }
  }
  return commands;
}

function folderAfter({ words: [name = "", to = "$"], folder }: ShellCommand): string | undefined {
  if (!/^(?:cd|pushd|popd)$/.test(name)) return folder;
  // Mostly a variable leads to the project itself.
  if (name !== "cd" || !isPlain(to)) return undefined;
  return folder !== undefined || resolve(to) === to ? resolve(folder ?? "", to) : undefined;
}

const bare = (word: string) =>
  word
    .replace(/"((?:\\.|[^"\\])*)"|'([^']*)'|\\(.)/gs, "$1$2$3")
    .replace(/^(?:~|\$HOME|\$\{HOME\})(?=\/|$)/, homedir());

/** Whether the shell takes a word as it stands. */
const isPlain = (word: string) => /^[^-?*$`{~][^?*$`{]*$/.test(word);

/** The files that a shell command plainly writes, as full paths. Where its text leaves a doubt, none. */
export function filesNamedBy(text: string, cwd: string): string[] {
  return commandsIn(text, cwd).flatMap(({ words: all, outputs, folder }) => {
    if (folder === undefined) return [];
    const [name = "", ...words] = all[0] === "git" && all[1] === "mv" ? all.slice(1) : all;
    const options = words.filter((word) => word.startsWith("-")).join(" ");
    const writes =
      /^(?:touch|tee|mv)$/.test(name) ||
      (name === "rm" && !/-\w*[rR]/.test(options)) ||
      (name === "sed" && /-\w*i/.test(options));
    const named = words.filter((word) => !word.startsWith("-")).slice(name === "sed" ? 1 : 0);
    const files = [...outputs, ...(writes ? named : [])];
    return files.filter(isPlain).map((file) => resolve(folder, file));
  });
}
