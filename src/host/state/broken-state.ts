import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { MAX_JSON_FILE_BYTES, readJsonResult, withJsonFileLock } from "./json-file.ts";
import { storeRoot } from "./state-directory.ts";

/**
 * Folders whose files are never overwritten while they can't be read. The root comes last, since its files are needed
 * next and stay cached.
 */
const FOLDERS = ["agents", "attachments", "project-memory", "whiteboards", "workflows", ""];
/** Large, not needed for a start, and rebuilt by the search when it is damaged. */
const SEARCH_INDEX = "prompt-index.json";

export const brokenStateFolder = () => join(storeRoot(), "broken");

/**
 * A power failure or a failing disk can leave a state file without its text. Moves such files to a folder of their
 * own, so that everything else works, and answers their names. Only for the start: later the person may be saving one
 * in an editor.
 */
export function setAsideBrokenState(): string[] {
  const root = storeRoot();
  const files = FOLDERS.flatMap((folder) => {
    if (!existsSync(join(root, folder))) return [];
    const names = readdirSync(join(root, folder), { withFileTypes: true });
    return names.flatMap((entry) =>
      entry.isFile() && entry.name.endsWith(".json") && entry.name !== SEARCH_INDEX
        ? join(folder, entry.name)
        : [],
    );
  });
  return files.filter((name) => isBroken(join(root, name)) && setAside(root, name));
}

function setAside(root: string, name: string): boolean {
  const file = join(root, name);
  try {
    return withJsonFileLock(file, () => {
      // Another workbench may have started at the same time and moved it already.
      if (!isBroken(file)) return false;
      mkdirSync(brokenStateFolder(), { recursive: true, mode: 0o700 });
      renameSync(file, join(brokenStateFolder(), `${Date.now()}-${name.replace(/[\\/]/g, "-")}`));
      return true;
    });
  } catch (error) {
    log("store", "could not set aside", file, errorMessage(error));
    return false;
  }
}

/**
 * Whether the file has lost its text. One that can't be opened, is too large or contains a forbidden key has not, and
 * stays.
 */
function isBroken(file: string): boolean {
  if (readJsonResult(file, 4 * MAX_JSON_FILE_BYTES).status !== "corrupt") return false;
  let text: string;
  try {
    text = readFileSync(file, "utf8");
  } catch {
    return false;
  }
  try {
    JSON.parse(text.replace(/^\uFEFF/, ""));
    return false;
  } catch {
    return true;
  }
}
