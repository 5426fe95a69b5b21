import { dirname, isAbsolute, resolve, sep } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { entryAt } from "../../files/entry-at.ts";

/**
 * The location of a repository's path on the disk. Throws when it leads out of the working tree or through a link.
 * `checked` contains folders found valid before.
 */
export function safePath(root: string, path: string, checked = new Set<string>()): string {
  const parts = path.split("/");
  if (path.includes("\0") || isAbsolute(path) || parts.some((part) => ["", "..", ".git"].includes(part))) {
    throw about(path, t("O caminho selecionado é inválido.", "The selected path is invalid."));
  }
  const target = resolve(root, path);
  const top = root.endsWith(sep) ? root : root + sep;
  if (!target.startsWith(top) || target === top) {
    throw about(path, t("O caminho está fora do repositório.", "The path is outside the repository."));
  }
  for (let folder = dirname(target); folder.length > root.length && !checked.has(folder); ) {
    if (entryAt(folder)?.isSymbolicLink()) {
      throw about(path, t("O caminho atravessa um link simbólico.", "The path crosses a symbolic link."));
    }
    checked.add(folder);
    folder = dirname(folder);
  }
  return target;
}

/** Names the path, since this one file prevents listing all others. */
export const about = (path: string, problem: string) => new Error(`${problem}\n${path}`);
