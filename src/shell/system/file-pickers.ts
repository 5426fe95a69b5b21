import { homedir } from "node:os";
import { powerShellText } from "./power-shell-text.ts";
import { type Ended, runProgram } from "./programs.ts";

interface FolderQuestion {
  title: string;
  message?: string;
  button?: string;
}

interface FileQuestion {
  title: string;
  /** The complete path that the dialog begins with. */
  path: string;
  extension?: string;
}

export interface FilesQuestion {
  title: string;
  /** The folder that the dialog begins with. */
  folder: string;
  several: boolean;
}

/** A program that shows a system dialog and prints the chosen path. It exits with 1 when the user cancels. */
export interface Picker {
  program: string;
  folder(question: FolderQuestion): string[];
  file(question: FileQuestion): string[];
  /** Chooses existing files, and prints one a line. Absent where the browser's own dialog is good. */
  files?(question: FilesQuestion): string[];
  message(title: string, text: string): string[];
}

/** Texts are passed as arguments and never inserted into the script. */
const appleScript = (command: string, ...words: string[]) => [
  ...["-e", "on run words", "-e", `POSIX path of (${command})`, "-e", "end run"],
  ...words,
];

const powerShell = (script: string, ...words: string[]) => {
  const values = words.map(powerShellText).join(",");
  return [
    "-NoProfile",
    "-STA",
    "-Command",
    `Add-Type -AssemblyName System.Windows.Forms; $words = @(${values}); ${script}`,
  ];
};

const ZENITY: Picker = {
  program: "zenity",
  // Without an initial folder, the dialog shows a list of recent files, in which no folder can be chosen.
  folder: ({ title }) => [
    ...["--file-selection", "--directory", `--title=${title}`, `--filename=${homedir()}/`],
  ],
  file: ({ title, path, extension }) => [
    ...["--file-selection", "--save", "--confirm-overwrite", `--title=${title}`, `--filename=${path}`],
    ...(extension ? [`--file-filter=*.${extension}`] : []),
  ],
  files: ({ title, folder, several }) => [
    ...["--file-selection", `--title=${title}`, `--filename=${folder}/`],
    ...(several ? ["--multiple", "--separator=\n"] : []),
  ],
  message: (title, text) => ["--error", "--no-markup", "--width=420", `--title=${title}`, `--text=${text}`],
};

const KDIALOG: Picker = {
  program: "kdialog",
  folder: ({ title }) => ["--title", title, "--getexistingdirectory"],
  file: ({ title, path, extension }) => [
    ...["--title", title, "--getsavefilename", path],
    ...(extension ? [`*.${extension}`] : []),
  ],
  files: ({ title, folder, several }) => [
    ...["--title", title, ...(several ? ["--multiple", "--separate-output"] : [])],
    ...["--getopenfilename", folder],
  ],
  message: (title, text) => ["--title", title, "--error", text],
};

const MAC: Picker = {
  program: "osascript",
  folder: ({ title, message }) =>
    appleScript("choose folder with prompt (item 1 of words)", message ?? title),
  file: ({ title, path }) =>
    appleScript(
      "choose file name with prompt (item 1 of words) default name (item 2 of words)",
      title,
      path.slice(path.lastIndexOf("/") + 1),
    ),
  message: (title, text) => [
    ...["-e", "on run words", "-e", "display alert (item 1 of words) message (item 2 of words)"],
    ...["-e", "end run", title, text],
  ],
};

const WINDOWS: Picker = {
  program: "powershell.exe",
  folder: ({ title, message }) =>
    powerShell(
      "$d = New-Object System.Windows.Forms.FolderBrowserDialog; $d.Description = $words[0];" +
        "if ($d.ShowDialog() -ne 'OK') { exit 1 }; [Console]::OutputEncoding = [Text.Encoding]::UTF8; $d.SelectedPath",
      message ?? title,
    ),
  file: ({ title, path, extension }) =>
    powerShell(
      "$d = New-Object System.Windows.Forms.SaveFileDialog; $d.Title = $words[0]; $d.FileName = $words[1];" +
        "if ($words[2]) { $d.DefaultExt = $words[2]; $d.Filter = $words[2].ToUpper() + '|*.' + $words[2] };" +
        "if ($d.ShowDialog() -ne 'OK') { exit 1 }; [Console]::OutputEncoding = [Text.Encoding]::UTF8; $d.FileName",
      title,
      path,
      extension ?? "",
    ),
  message: (title, text) =>
    powerShell("[void][System.Windows.Forms.MessageBox]::Show($words[1], $words[0])", title, text),
};

export function pickersOf(platform: NodeJS.Platform): Picker[] {
  if (platform === "darwin") return [MAC];
  return platform === "win32" ? [WINDOWS] : [ZENITY, KDIALOG];
}

/** The chosen path; null when the user cancelled, undefined when no picker could be shown. */
export async function pickPath(
  pickers: Picker[],
  run: (program: string, words: string[]) => Promise<Ended | undefined>,
  words: (picker: Picker) => string[],
): Promise<string | null | undefined> {
  for (const picker of pickers) {
    const ended = await run(picker.program, words(picker));
    if (ended?.code === 1) return null;
    // Remove only the line end, since a name may end with spaces.
    if (ended?.code === 0) return ended.output.replace(/\r?\n$/, "") || null;
  }
  return undefined;
}

/** Shows a message when there is no window for it. */
export async function showMessage(
  title: string,
  text: string,
  environment: NodeJS.ProcessEnv,
): Promise<void> {
  const { signal } = new AbortController();
  const run = (program: string, words: string[]) => runProgram(program, words, environment, signal);
  await pickPath(pickersOf(process.platform), run, (picker) => picker.message(title, text));
}
