import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import { changesFiles } from "../../../shared/activity-texts/tool-texts.ts";
import { asArray, asRecord } from "../../../shared/text/json-values.ts";
import { asStored, canonicalPath, isOnOtherMachine } from "../../files/path-containment.ts";

// The same file has a name for the tool that writes it, and another one for git.

const WRITTEN_PATH_KEYS = ["path", "resolvedPath", "file_path", "filePath", "file"];

/** The paths that a finished tool call has written, as it names them. */
export function touchedPaths(toolName: string, args: unknown, result: unknown): string[] {
  if (!changesFiles(toolName) && toolName.toLowerCase() !== "multi_edit") return [];
  const details = asRecord(asRecord(result)?.details);
  const reported = [details, ...(asArray(details?.perFileResults) ?? [])].flatMap(pathsFrom);
  return [...new Set(reported.length > 0 ? reported : pathsFrom(args))];
}

function pathsFrom(value: unknown): string[] {
  const record = asRecord(value);
  return WRITTEN_PATH_KEYS.map((key) => record?.[key]).filter(
    (path): path is string => typeof path === "string" && path.trim() !== "",
  );
}

/**
 * The file's real path, as git uses it; tools name files relative to the session's folder and possibly through links.
 */
export function realLocation(cwd: string, path: string): string {
  const absolute = isAbsolute(path) ? path : join(cwd, path);
  if (isOnOtherMachine(absolute, cwd)) return absolute;
  return asStored(join(canonicalPath(dirname(absolute)), basename(absolute)));
}

export const repositoryPath = (root: string, path: string) => relative(root, path).split(sep).join("/");

/** Whether a path relative to the repository leads out of it, on Windows perhaps to another drive. */
export const liesOutside = (path: string) => /^\.\.(?:\/|$)/.test(path) || isAbsolute(path);
