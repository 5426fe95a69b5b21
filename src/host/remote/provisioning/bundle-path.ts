import { lstat } from "node:fs/promises";
import { join, relative, resolve, sep } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { isWithin } from "../../files/path-containment.ts";

const MAX_PATH_LENGTH = 2048;

/** A valid relative path with "/" on every system; throws otherwise. */
export function safePath(path: unknown): string {
  const isSafe =
    typeof path === "string" &&
    path.length <= MAX_PATH_LENGTH &&
    !/[\\\0]|^[A-Za-z]:/.test(path) &&
    path.split("/").every((name) => name !== "" && name !== "." && name !== "..");
  if (isSafe) return path;
  throw new Error(
    t("Caminho inválido no pacote de ferramentas remotas.", "Invalid path in remote tool bundle."),
  );
}

/** Throws when any part of the path from `root` to `target` is a link, since a write would go elsewhere. */
export async function refuseLinks(root: string, target: string): Promise<void> {
  if (!isWithin(root, target)) {
    throw new Error(t("O caminho sai do armazenamento remoto.", "The path escapes remote storage."));
  }
  let path = resolve(root);
  for (const name of ["", ...relative(root, target).split(sep)]) {
    path = join(path, name);
    const status = await lstat(path).catch((error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return null;
      throw error;
    });
    if (status?.isSymbolicLink()) {
      throw new Error(
        t("Links simbólicos não podem ser provisionados.", "Symbolic links cannot be provisioned."),
      );
    }
  }
}
