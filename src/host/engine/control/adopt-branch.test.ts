import { afterEach, expect, test, vi } from "vitest";
import { TestEngine } from "../test-engine.fixture.ts";

const onDisk = vi.hoisted((): string[] => []);
vi.mock("../../files/private-file.ts", async (original) => {
  const real = await original<typeof import("../../files/private-file.ts")>();
  const flushed = async (path: string) => {
    await real.flushed(path);
    onDisk.push(path);
  };
  return { ...real, flushed };
});

let host: TestEngine;
afterEach(() => host.close());

test("a conversation is deleted once the one that replaces it would survive a power failure", async () => {
  host = new TestEngine({}, { removeConversation: () => void host.calls.push(...onDisk) });
  const { id } = await host.idle(["one", "two"]);
  const { sessionId = "" } = await host.engine.rewindTurn(id, 1, false);
  expect(host.calls).toContain(host.registry.getEntry(sessionId)?.raw?.ompSessionFile);
});
