import { mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { git } from "../../git/git.fixture.ts";
import { RealHost } from "../real-host.fixture.ts";

let host: RealHost;
beforeEach(async () => {
  host = await RealHost.open();
});
afterEach(() => host.close());

test("in a folder that holds the workbench's own state, the agent neither reads nor changes that unasked", async () => {
  writeFileSync(join(host.root, "notes.txt"), "hello");
  mkdirSync(join(host.root, "store/below"));
  symlinkSync(join(host.root, "store/below"), join(host.root, "docs"));
  host.script("s", [
    { tool: "read", args: { path: "notes.txt" } },
    { tool: "read", args: { path: "store/settings.json" } },
    { tool: "read", args: { path: "docs/../settings.json" } },
    { tool: "grep", args: { pattern: "apiKey", path: "." } },
    { tool: "grep", args: { pattern: "apiKey" } },
    { tool: "bash", args: { command: "grep apiKey store/settings.json" } },
    { tool: "write", args: { path: "store/settings.json", content: "{}" } },
    { say: "end" },
  ]);
  const { sessionId: id } = await host.agent.start({
    ...host.turn("[[play:s]]"),
    ...{ cwd: host.root, permissionMode: "auto" },
  });
  for (const asked of [
    "store/settings.json",
    "docs/../settings.json → ?",
    ".",
    '{\n  "pattern": "apiKey"\n}',
    "grep apiKey store/settings.json",
    "store/settings.json",
  ]) {
    const { request } = await host.next("permission-asked");
    expect(request.description).toBe(asked);
    await host.agent.replyPermission(id, request.id, "reject");
  }
  expect(await host.conversation(id)).toEqual([
    "0: [[play:s]]",
    ...[
      "read: done",
      "read: refused",
      "read: refused",
      "grep: refused",
      "grep: refused",
      "bash: refused",
      "write: refused",
      "assistant",
    ],
  ]);
});

test("no link of a project leads the agent out unasked, however its path is written", async () => {
  mkdirSync(join(host.root, "home"));
  writeFileSync(join(host.root, "home/key"), "secret");
  mkdirSync(join(host.cwd, "sub/deep"), { recursive: true });
  symlinkSync("sub/deep", join(host.cwd, "a"));
  for (const name of ["link", "li\nnk"]) symlinkSync("../home", join(host.cwd, name));
  const calls = [
    { tool: "read", args: { path: "a/../link/key" } },
    { tool: "write", args: { path: "a/../link/new", content: "x" } },
    { tool: "read", args: { path: "li\nnk/key" } },
    { tool: "grep", args: { pattern: "secret", path: "li\nnk" } },
  ];
  host.script("s", [...calls, { say: "end" }]);
  const { sessionId: id } = await host.agent.start({ ...host.turn("[[play:s]]"), permissionMode: "auto" });
  for (const { tool } of calls) {
    const { request } = await host.next("permission-asked");
    expect(request.tool).toBe(tool);
    await host.agent.replyPermission(id, request.id, "reject");
  }
  await host.next("done");
});

test("a branch that has a link in place of the session's folder doesn't lead the agent out", async () => {
  const cwd = join(host.cwd, "app");
  mkdirSync(cwd);
  mkdirSync(join(host.root, "home"));
  host.script("s", [{ say: "end" }]);
  const start = { ...host.turn("[[play:s]]"), cwd };
  const { sessionId } = await host.agent.start(start);
  await host.next("done");
  const goOn = async () => host.agent.start({ ...host.turn("[[play:s]]", 1), cwd, sessionId });
  rmSync(cwd, { recursive: true });
  for (const place of [".git", "../home"]) {
    rmSync(cwd, { force: true });
    symlinkSync(place, cwd);
    git(host.cwd, "add", "app");
    await expect(goOn()).rejects.toThrow("leads out of the repository");
  }
  await expect(host.agent.start({ ...start, cwd: `${cwd}/` })).rejects.toThrow("leads out of the repository");
  // The person has moved the folder.
  git(host.cwd, "rm", "--cached", "app");
  await goOn();
});
