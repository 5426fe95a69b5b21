import { lstat } from "node:fs/promises";
import { join, relative, resolve, sep } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { isWithin } from "../../files/path-containment.ts";

const MAX_PATH_LENGTH = 2048;

/** A file's place below its tool's folder, "/" between the names; the same on every system. */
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

/** Fails when anything from `root` down to `target` is a link: what is written there would land elsewhere. */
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
