/*
 * Checks the commands built for remote hosts, mostly by running them: real shells decode the
 * scripts, a fake docker on the PATH answers for the engine, and real processes are ended by their
 * token. The argument lists are compared as well, since their order decides what ssh and docker
 * take for an option. Some cases start sh, node or sleep on this machine, but none needs a network
 * or a Docker engine.
 */
import { spawn, spawnSync } from "node:child_process";
import { symlinkSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../host/files/temporary-folder.fixture.ts";
import type { RemoteTarget } from "../../../shared/sessions/remote-target.ts";
import { collectProcess, remoteClientEnvironment, spawnCommand } from "./client-process.ts";
import { createRemoteBackend, readEnvironment } from "./remote-backend.ts";
import { buildRemoteCommand } from "./target-command.ts";
import { buildRemoteTerminalCommand, stopTerminalCommand } from "./terminal-command.ts";

/**
 * Has the form that both the resolver and the terminal command demand of an id: 64 lowercase hex
 * digits.
 */
const CONTAINER = "a".repeat(64);

test("a command reaches the host as it is written", () => {
  const target: RemoteTarget = {
    kind: "ssh",
    host: "build-box",
    user: "dev",
    port: 2222,
    identityFile: "~/keys/id",
  };
  const { command, args } = buildRemoteCommand(target, ["echo", "it's"]);
  // The place of "-T" matters: the terminal command drops the first argument and puts "-tt" there.
  expect([command, ...args.slice(0, 2)]).toEqual(["ssh", "-T", "-C"]);
  expect(args).toContain("StrictHostKeyChecking=yes");
  // The first 32 arguments are "-T", "-C" and 15 options with an "-o" each; the last one is the
  // encoded script. One more option in the list moves this start by two.
  expect(args.slice(32, -1)).toEqual([
    ...["-p", "2222", "-l", "dev", "-i", `${homedir()}/keys/id`, "--", "build-box"],
  ]);
  expect(buildRemoteCommand({ kind: "ssh", host: "[2001:db8::5]" }, ["true"]).args).toContain("2001:db8::5");
  // No login shell stands between docker and sh, so the script stays readable here, unlike the one
  // for ssh.
  expect(buildRemoteCommand({ kind: "docker", container: "web", context: "ci" }, ["true"]).args).toEqual([
    "--context",
    "ci",
    "exec",
    "-i",
    "web",
    "sh",
    "-c",
    "'true'",
  ]);
  // A host that begins with a dash would otherwise be open to being read as an option.
  expect(() => buildRemoteCommand({ kind: "ssh", host: "-oProxyCommand=x" }, ["true"])).toThrow(
    "Invalid SSH host",
  );
});

test("a script arrives whole, whatever the login shell makes of quotes, backslashes and line feeds", () => {
  // Holds each sign that shells disagree on: both quotes, a backslash, "!" and a line feed. The
  // "é" passed as "$1" takes two bytes, so it also proves that the octal coding works by byte.
  const script = `printf '%s\\n' "it's" '\\' '!'\necho "$1"`;
  const { args } = buildRemoteCommand({ kind: "ssh", host: "estufa" }, ["sh", "-c", script, "sh", "é"]);
  const line = args.at(-1) ?? "";
  // Not only C shells, but nushell, xonsh and elvish read these signs in their own ways.
  expect(line).toMatch(/^exec sh -c '[^'\\\n!]+' '[^'\\\n!]+'$/);
  // Here sh plays the login shell, so the line is decoded and run as it would be on a host.
  expect(spawnSync("sh", ["-c", line], { encoding: "utf8" }).stdout).toBe("it's\n\\\n!\né\n");
});

// The variable named "Path" keeps its spelling, and DOCKER_HOST reaches the docker client but not
// ssh.
test("a client learns little of this machine", () => {
  const environment = { Path: "/bin", AWS_SECRET: "x", DOCKER_HOST: "tcp://one" };
  expect(remoteClientEnvironment("ssh", environment)).toEqual({ Path: "/bin" });
  expect(remoteClientEnvironment("docker", environment)).toEqual({ Path: "/bin", DOCKER_HOST: "tcp://one" });
});

// The first two rows show where the reason comes from: stderr if it has text, else stdout. In the
// third, the sleep keeps the child alive after its flood of output, so the limit has to end it,
// not its exit.
test.each<[script: string, reason: string, timeoutMs?: number]>([
  ["echo yes; echo no >&2; exit 3", "Remote command failed (3): no"],
  [
    "echo This account is not available.; exit 1",
    "Remote command failed (1): This account is not available.",
  ],
  ["head -c 2000000 /dev/zero | tr '\\0' x; sleep 9", "Remote command output exceeded its limit"],
  ["sleep 9", "Remote command timed out", 100],
])("%s", async (script, reason, timeoutMs = 60_000) => {
  const child = spawnCommand({ command: "sh", args: ["-c", script] });
  await expect(collectProcess(child, { timeoutMs })).rejects.toThrow(reason);
});

// Most of these outputs have no marker and are read from their first line.
test("which hosts can be used", () => {
  const host = (...lines: string[]) => readEnvironment(lines.join("\n"));
  expect(host("Linux", "x86_64", "/home/ana", "", "glibc 2.28\r")).toEqual({
    ...{ platform: "linux", arch: "x64", home: "/home/ana", node: null },
  });
  // The greeting holds a "Linux" of its own; what stands before the marker must not shift the
  // answers.
  const greeted = host("Welcome!", "Linux", "=== host ===", "Linux", "aarch64", "/root", "", "glibc 2.36");
  expect(greeted).toMatchObject({ arch: "arm64", home: "/root" });
  // A Mac reports no glibc, and none is asked of it.
  expect(host("Darwin", "arm64", "/Users/ana", "/opt/node")).toMatchObject({ node: "/opt/node" });
  expect(() => host("Linux", "armv7l", "/home/ana")).toThrow("Unsupported remote platform: Linux/armv7l.");
  expect(() => host("Linux", "x86_64", "/root", "", "glibc 2.27")).toThrow("glibc 2.28 or later");
  expect(() => host("Darwin", "arm64", "ana")).toThrow("home directory is invalid");
});

test("a terminal opens in its folder, and only where the host is still the same", () => {
  const guard = { node: "/n", identityFile: "/s/server.json", serverId: "id" };
  const ssh = buildRemoteTerminalCommand({ kind: "ssh", host: "estufa" }, "/srv/dados", undefined, guard);
  expect(ssh.args[0]).toBe("-tt");
  // The encoded quotes around each word are matched by "\S+". What counts is the order at the end:
  // identity file, server id, folder, as the guard program reads them.
  expect(ssh.args.at(-1)).toMatch(/\/s\/server.json\S+ \S+id\S+ \S+\/srv\/dados\S+$/);
  const token = "b".repeat(64);
  const docker = buildRemoteTerminalCommand({ kind: "docker", container: CONTAINER }, "/app", token);
  expect(docker.args.slice(0, 7)).toEqual([
    ...["exec", "-it", "--workdir", "/app", CONTAINER, "env", `VORQ_REMOTE_TERMINAL_TOKEN=${token}`],
  ]);
  // A name is refused, since it could mean another container by the time the terminal opens.
  expect(() => buildRemoteTerminalCommand({ kind: "docker", container: "web" }, "/app")).toThrow(
    "Attach the Docker",
  );
  expect(() => buildRemoteTerminalCommand({ kind: "ssh", host: "estufa" }, "~")).toThrow(
    "canonical absolute folder",
  );
});

test("a container is known by its identity, whatever it is called later", async () => {
  const folder = temporaryFolder();
  const docker = (isRunning: boolean) => {
    const found = JSON.stringify({ Id: CONTAINER, State: { Running: isRunning } });
    // Answers the two questions of the resolver and echoes any other arguments, so that exec
    // returns the very command line it was given.
    const script = `#!/bin/sh\ncase "$*" in "context show") echo ci;; *inspect*) echo '${found}';; *) echo "$@";; esac\n`;
    writeFileSync(join(folder, "docker"), script, { mode: 0o755 });
  };
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  try {
    docker(true);
    const backend = await createRemoteBackend({ kind: "docker", container: "web" });
    expect(backend.target).toEqual({ kind: "docker", container: CONTAINER, context: "ci", name: "web" });
    expect(await backend.exec(["true"])).toBe(`--context ci exec -i ${CONTAINER} sh -c 'true'\n`);
    docker(false);
    await expect(createRemoteBackend({ kind: "docker", container: "web" })).rejects.toThrow("not running");
    // The fake still reports a stopped container, so the different message shows that this refusal
    // comes before Docker is asked.
    vi.stubEnv("DOCKER_HOST", "tcp://one");
    await expect(createRemoteBackend({ kind: "docker", container: "web" })).rejects.toThrow(
      "named Docker context",
    );
  } finally {
    vi.unstubAllEnvs();
  }
});

test("no shell opens where the host or the folder is another one by now", () => {
  const folder = temporaryFolder();
  const identityFile = join(folder, "server.json");
  writeFileSync(identityFile, '{"serverId":"id"}');
  symlinkSync(folder, join(folder, "link"));
  // Runs the encoded command in a local sh, with "pwd" as the input of the shell that may open.
  // HOME is the temporary folder, which keeps the person's own start-up files out of the output.
  const open = (serverId: string, root: string) => {
    const guard = { node: process.execPath, identityFile, serverId };
    const { args } = buildRemoteTerminalCommand({ kind: "ssh", host: "estufa" }, root, undefined, guard);
    const environment = { PATH: process.env.PATH, HOME: folder, SHELL: "/bin/sh" };
    const options = { input: "pwd\n", encoding: "utf8", env: environment } as const;
    const { stdout, stderr } = spawnSync("sh", ["-c", args.at(-1) ?? ""], options);
    return stdout + stderr;
  };
  expect(open("id", folder)).toContain(folder);
  // The link leads to the right folder, yet its real path differs from the path given, which the
  // guard refuses too.
  for (const refused of [open("other", folder), open("id", join(folder, "link"))]) {
    // The exact match also proves that no shell answered "pwd".
    expect(refused).toBe(
      "The remote identity or folder changed. Reattach the workspace before opening a terminal.\n",
    );
  }
});

// The clean-up finds processes through /proc, hence Linux only. Two sleeps carry different tokens,
// and just the first token is stopped. The clean-up process has that token among its arguments,
// not in its environment, so it doesn't end itself.
test.runIf(process.platform === "linux")("a container's terminal ends with all that it began", async () => {
  const [ours, other] = ["c", "d"].map((letter) =>
    spawn("sleep", ["60"], {
      env: { PATH: process.env.PATH, VORQ_REMOTE_TERMINAL_TOKEN: letter.repeat(64) },
    }),
  );
  const [node = "", ...words] = stopTerminalCommand(process.execPath, "c".repeat(64));
  const ended = new Promise((done) => ours?.once("exit", done));
  expect(spawnSync(node, words).status).toBe(0);
  await ended;
  expect(other?.exitCode).toBeNull();
  // Otherwise this sleep would outlive the test by up to a minute.
  other?.kill();
});
