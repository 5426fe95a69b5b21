import { realpathSync, statSync } from "node:fs";
import { resolve } from "node:path";
import { readBoundedFile } from "../../host/files/bounded-read.ts";
import { isWithin } from "../../host/files/path-containment.ts";
import { t } from "../../shared/language/ui-language.ts";
import {
  CONTROL_CHARACTERS,
  parseWhiteboardPath,
  WhiteboardError,
} from "../../shared/whiteboard/whiteboard-document.ts";

const MAX_BYTES = 262_144;

/** The text of a file inside the folder; a link that leads out of it does not count as inside. */
export function readCodeExcerpt(folder: string, name: unknown): { path: string; text: string } {
  const path = parseWhiteboardPath(name);
  try {
    const target = resolveCodeReference(folder, path);
    const bytes = readBoundedFile(target.path, ({ size }) => isShort(size), { followLinks: false });
    // Another file may have been put there while it was read.
    const isSame = resolveCodeReference(folder, path).revision === target.revision;
    if (!bytes || !isSame) throw new WhiteboardError("unavailable");
    return { path, text: decoded(bytes) };
  } catch (error) {
    throw error instanceof WhiteboardError ? error : new WhiteboardError("unavailable");
  }
}

/** The file's real path, and a revision that changes with the file or its content. */
function resolveCodeReference(folder: string, name: string): { path: string; revision: string } {
  const root = realpathSync.native(folder);
  const path = realpathSync.native(resolve(root, name));
  const status = statSync(path, { bigint: true });
  // The folder itself is no file.
  if (!isWithin(root, path) || !status.isFile()) throw new WhiteboardError("unavailable");
  const { dev, ino, size, mtimeNs, ctimeNs } = status;
  return { path, revision: [path, dev, ino, size, mtimeNs, ctimeNs].join("\0") };
}

function isShort(size: number): boolean {
  if (size > MAX_BYTES) throw notShown();
  return true;
}

function decoded(bytes: Buffer): string {
  let text: string;
  try {
    text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    throw notShown();
  }
  if (CONTROL_CHARACTERS.test(text)) throw notShown();
  return text;
}

const notShown = () =>
  new WhiteboardError(
    "invalid",
    t(
      "A prévia exige um arquivo de texto UTF-8 de até 256 KiB.",
      "Source previews require a UTF-8 text file of 256 KiB or less.",
    ),
  );
