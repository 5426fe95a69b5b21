import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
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
    "docs/../settings.json",
    ".",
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
      "bash: refused",
      "write: refused",
      "assistant",
    ],
  ]);
});
