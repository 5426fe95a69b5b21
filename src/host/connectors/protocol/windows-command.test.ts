/*
 * Checks how a command name becomes a program and its arguments, with a made-up platform and file
 * list so that it runs alike everywhere.
 */
import { expect, test } from "vitest";
import { resolveCommand } from "./windows-command.ts";

const env = { PATH: "C:\\bin;C:\\node", ComSpec: "C:\\cmd.exe" };
const files = ["C:\\node\\npx", "C:\\node\\npx.cmd", "C:\\node\\node.EXE"];
const on = { platform: "win32", isFile: (path: string) => files.includes(path) } as const;

test("Windows finds programs by their extensions, and runs scripts by the command processor", () => {
  expect(resolveCommand("node", ["a b"], env, on)).toEqual({ command: "C:\\node\\node.EXE", args: ["a b"] });
  // A bare name could also mean a program of the project.
  expect(resolveCommand("uvx", [], env, on)).toEqual({ command: "C:\\bin\\uvx.COM", args: [] });
  // The second argument is `a b\`. Its last backslash is doubled, or it would escape the closing
  // quote; `/s` strips only the outermost pair of quotes.
  expect(resolveCommand("npx", ["-y", "a b\\"], env, on)).toEqual({
    command: "C:\\cmd.exe",
    args: ["/d", "/s", "/c", '""C:\\node\\npx.cmd" "-y" "a b\\\\""'],
    verbatim: true,
  });
  expect(() => resolveCommand("npx", ["%PATH%"], env, on)).toThrow("aspas duplas");
  expect(resolveCommand("npx", ["%PATH%"], env, { platform: "linux" })).toEqual({
    command: "npx",
    args: ["%PATH%"],
  });
});
