/*
 * These tests pin down how commands for SSH and Docker targets are built, what environment their
 * clients receive, and how a spawned process and a host's self-description are judged. Command
 * building is checked purely on the returned argument lists, so no ssh or docker has to be
 * installed. Only the process test starts something real, a local `sh`, and lets it fail in three
 * ways.
 */
import { homedir } from "node:os";
import { expect, test } from "vitest";
import type { RemoteTarget } from "../../shared/sessions/remote-target.ts";
import { collectProcess, remoteClientEnvironment, spawnCommand } from "./client-process.ts";
import { readEnvironment } from "./remote-backend.ts";
import { buildRemoteCommand } from "./target-command.ts";
import { buildRemoteTerminalCommand } from "./terminal-command.ts";

/**
 * Has the length of a full Docker container id, which the terminal command takes where a name such
 * as "web" is refused.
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
  // The apostrophe closes the quoted word, is added escaped and opens it again, so `it's` becomes
  // `'it'\''s'` and the remote shell reads it back unchanged.
  const { command, args } = buildRemoteCommand(target, ["echo", "it's"]);
  expect([command, args[0]]).toEqual(["ssh", "-T"]);
  expect(args).toContain("StrictHostKeyChecking=yes");
  // Just the tail that depends on the target is compared. The `~` must already be expanded, since
  // no local shell sees these arguments, and `--` keeps the host from being read as an option.
  expect(args.slice(25)).toEqual([
    ...["-p", "2222", "-l", "dev", "-i", `${homedir()}/keys/id`, "--", "build-box"],
    "'echo' 'it'\\''s'",
  ]);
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
  // A host that begins with a dash would be taken by ssh for an option.
  expect(() => buildRemoteCommand({ kind: "ssh", host: "-oProxyCommand=x" }, ["true"])).toThrow(
    "Invalid SSH host",
  );
});

test("a client learns little of this machine", () => {
  const environment = { Path: "/bin", AWS_SECRET: "x", DOCKER_HOST: "tcp://one" };
  expect(remoteClientEnvironment("ssh", environment)).toEqual({ Path: "/bin" });
  expect(remoteClientEnvironment("docker", environment)).toEqual({ Path: "/bin", DOCKER_HOST: "tcp://one" });
});

// The second script sleeps after its output, so it can only fail with the limit's message if the
// process is stopped as soon as too much has arrived, before the 1000 ms are over.
test.each([
  ["echo no >&2; exit 3", "Remote command failed (3): no"],
  ["head -c 2000000 /dev/zero | tr '\\0' x; sleep 9", "Remote command output exceeded its limit"],
  ["sleep 9", "Remote command timed out"],
])("%s", async (script, reason) => {
  const child = spawnCommand({ command: "sh", args: ["-c", script] });
  await expect(collectProcess(child, { timeoutMs: 1000 })).rejects.toThrow(reason);
});

test("which hosts can be used", () => {
  const host = (...lines: string[]) => readEnvironment(lines.join("\n"));
  // The empty fourth line stands for a host without Node and becomes null; the trailing carriage
  // return must not spoil the version.
  expect(host("Linux", "x86_64", "/home/ana", "", "glibc 2.28\r")).toEqual({
    ...{ platform: "linux", arch: "x64", home: "/home/ana", node: null },
  });
  expect(host("Darwin", "arm64", "/Users/ana", "/opt/node")).toMatchObject({ node: "/opt/node" });
  expect(() => host("Linux", "armv7l", "/home/ana")).toThrow("Unsupported remote platform: Linux/armv7l.");
  expect(() => host("Linux", "x86_64", "/root", "", "glibc 2.27")).toThrow("glibc 2.28 or later");
  expect(() => host("Darwin", "arm64", "ana")).toThrow("home directory is invalid");
});

test("a terminal opens in its folder, and only where the host is still the same", () => {
  const guard = { node: "/n", identityFile: "/s/server.json", serverId: "id" };
  const ssh = buildRemoteTerminalCommand({ kind: "ssh", host: "estufa" }, "/srv/dados", undefined, guard);
  expect(ssh.args[0]).toBe("-tt");
  expect(ssh.args.at(-1)).toMatch(/'\/s\/server.json' 'id' '\/srv\/dados'$/);
  const token = "b".repeat(64);
  const docker = buildRemoteTerminalCommand({ kind: "docker", container: CONTAINER }, "/app", token);
  expect(docker.args.slice(0, 7)).toEqual([
    ...["exec", "-it", "--workdir", "/app", CONTAINER, "env", `VORQ_REMOTE_TERMINAL_TOKEN=${token}`],
  ]);
  // A name can pass to another container later, so a terminal wants the id.
  expect(() => buildRemoteTerminalCommand({ kind: "docker", container: "web" }, "/app")).toThrow(
    "Attach the Docker",
  );
  expect(() => buildRemoteTerminalCommand({ kind: "ssh", host: "estufa" }, "~")).toThrow(
    "canonical absolute folder",
  );
});
