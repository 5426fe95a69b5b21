/*
 * Works out which files a finished tool call wrote: calls of tools outside a fixed set give
 * nothing, and for the others the paths named in the result come before those in the arguments.
 */
import { asArray, asRecord } from "../../shared/text/json-values.ts";

const WRITING_TOOLS = new Set([
  "edit",
  "edit_file",
  "write",
  "write_file",
  "patch",
  "apply_patch",
  "ast_edit",
  "multi_edit",
]);
const WRITTEN_PATH_KEYS = ["path", "resolvedPath", "file_path", "filePath", "file"];

/** The paths that a finished tool call has written, as it names them. */
export function touchedPaths(toolName: string, args: unknown, result: unknown): string[] {
  if (!WRITING_TOOLS.has(toolName.toLowerCase())) return [];
  const details = asRecord(asRecord(result)?.details);
  const reported = [details, ...(asArray(details?.perFileResults) ?? [])].flatMap(pathsFrom);
  // The arguments count only when the result names no path. One record may give several, such as
  // `path` and `resolvedPath`.
  return [...new Set(reported.length > 0 ? reported : pathsFrom(args))];
}

function pathsFrom(value: unknown): string[] {
  const record = asRecord(value);
  return WRITTEN_PATH_KEYS.map((key) => record?.[key]).filter(
    (path): path is string => typeof path === "string" && path.trim() !== "",
  );
}
