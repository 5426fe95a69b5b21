/*
 * Checks that a child's environment keeps the host's harmless variables, loses those that would
 * bypass the private configuration, and points to private directories. The platform is passed as
 * an argument, so the Windows and POSIX path rules are both tested on any machine.
 */
import { describe, expect, test } from "vitest";
import {
  HarnessRuntimeIsolationError,
  harnessChildEnv,
  relativeHarnessConfigDir,
  scrubHarnessEnvironment,
} from "./environment.ts";

const directories = (runtimeDir: string, agentDir = `${runtimeDir}/agent`) => ({
  runtimeDir,
  agentDir,
  sessionDir: `${runtimeDir}/sessions`,
});

test("a child sees its private directories and a placeholder for the key", () => {
  // The last two names have denied prefixes: the host's values are dropped first, then the child's
  // own are set.
  const host = { HOME: "/home/u", PATH: "/bin", VORQ_OMP_KEY: "secret", PI_CONFIG_DIR: "/elsewhere" };
  expect(harnessChildEnv(directories("/home/u/.vorq-code/harness"), host, "linux")).toEqual({
    HOME: "/home/u",
    PATH: "/bin",
    PI_CONFIG_DIR: ".vorq-code/harness",
    PI_CODING_AGENT_DIR: "/home/u/.vorq-code/harness/agent",
    PI_CODING_AGENT_SESSION_DIR: "/home/u/.vorq-code/harness/sessions",
    OMP_SKIP_SETUP: "1",
    VORQ_OMP_KEY: "use-gate",
    UI_LANGUAGE: "pt-BR",
  });
});

test("on Windows no command takes its program out of the opened folder", () => {
  const environment = harnessChildEnv(directories("C:\\u\\h"), { USERPROFILE: "C:\\u" }, "win32");
  expect(environment).toHaveProperty("NoDefaultCurrentDirectoryInExePath");
});

test("credentials, proxies and settings of others stay outside", () => {
  // Only the beginning of a name counts: `MY_OPENAI_KEY` merely contains a denied prefix, and
  // `PIP_INDEX_URL` lacks the underscore of `PI_`.
  const kept = { PATH: "/bin", PIP_INDEX_URL: "x", MY_OPENAI_KEY: "x" };
  // Names are compared in upper case, so `http_proxy` and `Aws_Profile` match too.
  const dropped = {
    OPENAI_API_KEY: "x",
    http_proxy: "x",
    HTTP_PROXY_USER: "x",
    Aws_Profile: "x",
    OTEL_X: "x",
  };
  expect(scrubHarnessEnvironment({ ...kept, ...dropped, UNSET: undefined })).toEqual(kept);
});

describe("the way from the home folder", () => {
  test.each([
    ["linux", { HOME: "/home/u" }, "/home/u", "."],
    ["linux", { HOME: " /home/u/ " }, "/srv/harness", "../../srv/harness"],
    ["win32", { USERPROFILE: "C:\\Users\\U" }, "c:\\users\\u\\.vorq-code\\harness", ".vorq-code\\harness"],
    ["win32", { userprofile: "D:\\x", UserProfile: "C:\\u" }, "C:\\u\\h", "h"],
  ] as const)("%s %j to %s", (platform, env, runtimeDir, relative) => {
    expect(relativeHarnessConfigDir(runtimeDir, env, platform)).toBe(relative);
  });

  // Both ends must be absolute and, on Windows, on the same drive.
  test.each([
    ["linux", { HOME: "" }, "/run"],
    ["linux", { HOME: "home" }, "/run"],
    ["linux", { HOME: "/home/u" }, "run"],
    ["win32", { USERPROFILE: "C:\\u" }, "D:\\run"],
  ] as const)("%s %j does not lead to %s", (platform, env, runtimeDir) => {
    expect(() => relativeHarnessConfigDir(runtimeDir, env, platform)).toThrow(HarnessRuntimeIsolationError);
  });
});

// The runtime folder itself is refused, and `/run/../x` resolves to `/x` outside it. `..x` is an
// ordinary folder name, so a plain check for leading dots would be wrong.
test.each([
  ["/run", false],
  ["/run/../x", false],
  ["x", false],
  ["/run/..x", true],
])("agent folder %s inside /run: %s", (agentDir, accepted) => {
  const build = () => harnessChildEnv(directories("/run", agentDir), { HOME: "/home/u" }, "linux");
  if (accepted) expect(build).not.toThrow();
  else expect(build).toThrow(HarnessRuntimeIsolationError);
});
