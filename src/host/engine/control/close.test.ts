/*
 * Tests how sessions leave the engine: dropped after a read of the list, closed while the list
 * can't be saved, closed during a snapshot, and closed several at once. Each test puts its own
 * engine in the shared `host`, which the hook closes afterwards. The outcome is read from the
 * child, the emitted events and the recorded `calls`.
 */
import { afterEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { newSignal } from "../state/turns/turn-run.ts";
import { TestEngine } from "../test-engine.fixture.ts";

setLanguage("en");
let host: TestEngine;
afterEach(() => host.close());

/**
 * Promise callbacks that are already queued run before `setImmediate`, so a close gets as far as
 * it can without the snapshot.
 */
const tick = () => new Promise((resolve) => setImmediate(resolve));

test("one bad read of the session list stops nobody; a deleted session ends in silence", async () => {
  host = new TestEngine();
  const { id, child } = await host.start();
  // The map passed here is empty, but the registry still has the entry, so the session counts as
  // active.
  expect(host.engine.activeSessions(new Map())).toEqual(new Set([id]));
  host.registry.saveRegistry({}, [id]);
  const { length } = host.events;
  expect(host.engine.activeSessions(host.registry.readRegistry())).toEqual(new Set());
  // The child has been stopped, and the unchanged number of events shows that nothing was emitted
  // about it.
  expect([child.alive, host.events.length]).toEqual([false, length]);
});

test("a session that can't be taken off the list keeps its conversation", async () => {
  host = new TestEngine({}, {});
  const { id, child } = await host.idle();
  // With `false` for the write, the entry stays. The child is stopped before that, but the
  // conversation and the checkpoints are only removed after it, so "adopted" remains the only
  // call.
  vi.spyOn(host.services.registry, "saveRegistry").mockReturnValue(false);
  await expect(host.engine.close(id)).rejects.toThrow("couldn't be removed from the list");
  expect(child.alive).toBe(false);
  expect(host.calls).toEqual([expect.stringContaining("adopted")]);
});

test("a session that closes waits for its last snapshot, which would stay in the repository", async () => {
  const snapshot = newSignal();
  const captured = { commit: "0123456", repoRoot: "" };
  host = new TestEngine(
    {},
    {
      captureCheckpoint: async (_cwd, _id, label) => {
        // Holds back only the snapshot with this label; others are answered at once.
        if (label === "0-end") await snapshot.reached;
        return captured;
      },
    },
  );
  const { id } = await host.idle();
  const closed = host.engine.close(id);
  await tick();
  expect(host.calls).not.toContain(`dropCheckpoints ${id}`);
  snapshot.raise();
  await closed;
  expect(host.calls).toContain(`dropCheckpoints ${id}`);
});

test("sessions that are deleted together leave the list in one write", async () => {
  host = new TestEngine();
  const ids = [(await host.idle()).id, (await host.idle()).id, (await host.idle()).id];
  const save = vi.spyOn(host.services.registry, "saveRegistry");
  await Promise.all(ids.map((id) => host.engine.close(id)));
  // One call that names all three ids, not three calls with one each.
  expect(save.mock.calls).toEqual([[{}, ids]]);
  expect(host.registry.readRegistry().size).toBe(0);
});
