import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../host/files/temporary-folder.fixture.ts";
import { createRegistryStore } from "../../../host/sessions/registry-store.ts";
import { RemoteHarness } from "./remote-harness.ts";

test("a host with many sessions is written down in one go, however much it says of them", async () => {
  const id = "a".repeat(32);
  const workspace = {
    ...{ id, cwd: `vorq-remote://${id}`, root: "/srv", serverId: "s", status: "connected" },
    target: { kind: "ssh", host: "estufa" },
  };
  const sessions = Array.from({ length: 2500 }, (_, index) => {
    return { sessionId: `s${index}`, title: "x".repeat(1000), cwd: "/srv", running: false };
  });
  const connection = { request: async () => sessions, subscribe: () => () => {} };
  const workspaces = {
    ...{ list: () => [workspace], get: () => workspace, connection: async () => connection },
    ...{ subscribeStatus: () => () => {}, working: () => [], noteWork: () => {} },
  };
  const registry = createRegistryStore({ file: join(temporaryFolder(), "sessions.json") });
  const saveRegistry = vi.fn(registry.saveRegistry);
  const sessionsChanged = vi.fn();
  const sink = { event: () => {}, sessionEvent: () => {}, adopted: () => {}, sessionsChanged };
  const options = { workspaces, registry: { ...registry, saveRegistry } };
  const harness = new RemoteHarness(sink as never, options as never);
  onTestFinished(() => harness.dispose());
  await vi.waitFor(() => expect(sessionsChanged).toHaveBeenCalled());
  expect(saveRegistry).toHaveBeenCalledTimes(1);
  const listed = [...registry.readRegistry().values()];
  // One host may not fill the list: this machine's own sessions need room too.
  expect(listed).toHaveLength(2000);
  expect(listed[0]?.title).toBe(`${"x".repeat(60)}…`);
});
