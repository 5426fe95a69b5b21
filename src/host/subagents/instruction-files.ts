import { constants } from "node:fs";
import { type FileHandle, open, realpath } from "node:fs/promises";
import { join, resolve } from "node:path";
import { t } from "../../shared/language/ui-language.ts";
import { log } from "../diagnostics/log.ts";
import { isWithin } from "../files/path-containment.ts";
import { storeRoot } from "../state/state-directory.ts";
import { foldersUpToRepository } from "./definitions/project-folders.ts";

/** In order of preference; only the first that exists in a folder is read. */
const INSTRUCTION_FILENAMES = ["AGENTS.md", "CLAUDE.md"];
const MAX_INSTRUCTIONS_BYTES = 1024 * 1024;
const MAX_COMBINED_INSTRUCTIONS_BYTES = 32 * 1024;

interface InstructionOptions {
  /** The folder of the personal file; by default the state folder. */
  userRoot?: string;
  maxBytes?: number;
}

/**
 * The standing instructions for a folder: first the personal ones, then those from the repository's root down to the
 * folder.
 */
export async function loadAgentInstructions(cwd: string, options: InstructionOptions = {}): Promise<string> {
  const { directories } = foldersUpToRepository((await realPathIfPresent(resolve(cwd))) ?? resolve(cwd));
  const folders = directories.reverse();
  const workspaceRoot = folders[0] ?? cwd;
  const userRoot = resolve(options.userRoot ?? storeRoot());
  const alreadyRead = new Set<string>();
  const sections = [await readDirectoryInstructions(userRoot, userRoot, alreadyRead)];
  for (const folder of folders) {
    sections.push(await readDirectoryInstructions(workspaceRoot, folder, alreadyRead));
  }
  return capInstructions(
    sections.filter((section) => section !== "").join("\n\n"),
    options.maxBytes ?? MAX_COMBINED_INSTRUCTIONS_BYTES,
  );
}

async function readDirectoryInstructions(
  allowedRoot: string,
  folder: string,
  alreadyRead: Set<string>,
): Promise<string> {
  for (const name of INSTRUCTION_FILENAMES) {
    const section = await readInstructions(allowedRoot, join(folder, name), alreadyRead);
    if (section !== undefined) return section;
  }
  return "";
}

/** Undefined when the file doesn't exist; "" when it adds nothing. */
async function readInstructions(
  allowedRoot: string,
  path: string,
  alreadyRead: Set<string>,
): Promise<string | undefined> {
  const root = await realPathIfPresent(allowedRoot);
  const file = await realPathIfPresent(path);
  if (root === undefined || file === undefined) return undefined;
  if (!isWithin(root, file)) {
    throw new Error(
      t(
        `O arquivo de instruções está fora da raiz permitida: ${path}`,
        `Instruction file escapes its allowed root: ${path}`,
      ),
    );
  }
  if (alreadyRead.has(file)) return "";
  // The flags refuse a link that has replaced the file since the check above, and keep a named pipe from blocking.
  const handle = await open(
    file,
    constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0),
  );
  try {
    const text = (await readBounded(handle, path)).trim();
    alreadyRead.add(file);
    return text === "" ? "" : `## Instructions from ${path}\n\n${text}`;
  } finally {
    await handle.close();
  }
}

async function readBounded(handle: FileHandle, path: string): Promise<string> {
  const status = await handle.stat();
  if (!status.isFile()) {
    throw new Error(
      t(
        `O caminho das instruções não é um arquivo regular: ${path}`,
        `Instruction path is not a regular file: ${path}`,
      ),
    );
  }
  const text = status.size > MAX_INSTRUCTIONS_BYTES ? undefined : await handle.readFile("utf8");
  if (text === undefined || Buffer.byteLength(text) > MAX_INSTRUCTIONS_BYTES) {
    throw new Error(
      t(
        `O arquivo de instruções excede ${MAX_INSTRUCTIONS_BYTES} bytes: ${path}`,
        `Instruction file exceeds ${MAX_INSTRUCTIONS_BYTES} bytes: ${path}`,
      ),
    );
  }
  return text;
}

function capInstructions(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text);
  if (bytes.length <= maxBytes) return text;
  const head = bytes.subarray(0, maxBytes);
  const lineEnd = head.lastIndexOf(0x0a);
  // A character that was cut in two decodes to U+FFFD.
  const kept = (lineEnd > 0 ? head.subarray(0, lineEnd) : head).toString("utf8").replace(/\uFFFD+$/, "");
  log("harness", `Instructions exceed ${maxBytes} bytes; truncated at a line boundary.`);
  return `${kept.trimEnd()}\n\n[Instructions truncated at ${maxBytes} bytes.]`;
}

async function realPathIfPresent(path: string): Promise<string | undefined> {
  try {
    return await realpath(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}
