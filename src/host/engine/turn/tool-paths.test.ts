/*
 * Checks that touchedPaths prefers paths reported in the result over those in the arguments, drops
 * duplicates and blank ones without trimming the rest, and ignores "bash".
 */
import { expect, test } from "vitest";
import { touchedPaths } from "./tool-paths.ts";

test.each([
  ["Edit", { path: "no" }, { details: { resolvedPath: "/r/a", path: "a" } }, ["a", "/r/a"]],
  [
    "ast_edit",
    {},
    { details: { perFileResults: [{ path: "a" }, 7, { file: "b" }, { path: "a" }] } },
    ["a", "b"],
  ],
  ["write", { file_path: " a ", path: "  " }, { details: "text" }, [" a "]],
  ["bash", { path: "a" }, {}, []],
])("paths that %s touched", (tool, args, result, paths) => {
  expect(touchedPaths(tool, args, result)).toEqual(paths);
});
