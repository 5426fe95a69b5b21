/*
 * Checks when a broadcast counts as done and when a page is left out or taken back, using pages
 * that only record what they get. The clock is fake, so the timeout passes at once and exactly.
 * Tests play the page's part by calling `lost`, `back` and `acknowledge` themselves. `pages` is
 * read afresh at each broadcast, so replacing it is how a window opens or vanishes.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { PushEnvelope } from "../../shared/protocol/ipc-protocol.ts";
import { PushDelivery, type PushTarget } from "./push-delivery.ts";

const push: BridgePush = { kind: "sessions-changed", sessions: [] };

class Page implements PushTarget<Page> {
  readonly key = this;
  ready = true;
  broken = false;
  received: PushEnvelope[] = [];
  /**
   * `watch` replaces this and `back` with the callbacks of the delivery; until the first broadcast
   * they do nothing.
   */
  lost: (permanent: boolean) => void = () => {};
  back: () => void = () => {};
  /**
   * True from `watch` until its returned function is called, which shows whether the delivery has
   * let go of the page.
   */
  watched = false;
  available = () => this.ready;
  tellMissed = vi.fn();
  send(envelope: PushEnvelope) {
    if (this.broken) throw new Error("gone");
    this.received.push(envelope);
  }
  watch(lost: (permanent: boolean) => void, back: () => void) {
    Object.assign(this, { lost, back, watched: true });
    return () => {
      this.watched = false;
    };
  }
  get lastId() {
    return this.received.at(-1)?.deliveryId;
  }
}

let pages: Page[];
let delivery: PushDelivery<Page>;
beforeEach(() => {
  vi.useFakeTimers();
  pages = [new Page(), new Page()];
  // The function is kept, not the array, so a test may assign a new `pages` afterwards.
  delivery = new PushDelivery(() => pages);
});
afterEach(() => vi.useRealTimers());

async function settled(promise: Promise<unknown>) {
  let done = false;
  promise.then(() => {
    done = true;
  });
  // Lets waiting promise callbacks run without moving the clock, so asking doesn't bring a timeout
  // nearer.
  await vi.advanceTimersByTimeAsync(0);
  return done;
}

test("a broadcast waits for the acknowledgement of every window", async () => {
  const [first, second] = pages as [Page, Page];
  const broadcast = delivery.broadcast(push);
  // The numbers count across all windows, here 1 and 2, so an acknowledgement belongs to a single
  // delivery.
  expect(first.lastId).not.toBe(second.lastId);
  delivery.acknowledge(first, first.lastId);
  // The right number as text, and a fraction, are both ignored; the second window still owes its
  // answer.
  delivery.acknowledge(second, "2");
  delivery.acknowledge(second, 1.5);
  expect(await settled(broadcast)).toBe(false);
  delivery.acknowledge(second, second.lastId);
  expect(await settled(broadcast)).toBe(true);
});

test("a silent window is cut off after its time and comes back with any acknowledgement", async () => {
  const page = pages.pop() as Page;
  pages = [page];
  const both = Promise.all([delivery.broadcast(push), delivery.broadcast(push)]);
  // The page is looked at every 30,000 / 10 = 3,000 ms. The ninth look, at 27,000 ms, still waits;
  // the tenth, at 30,000 ms, cuts the page off.
  await vi.advanceTimersByTimeAsync(29_999);
  expect(await settled(both)).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(await settled(both)).toBe(true);
  expect(await settled(delivery.broadcast(push))).toBe(true);
  // The third broadcast was done at once because nothing was sent to the page any more.
  expect(page.received).toHaveLength(2);
  expect(page.tellMissed).not.toHaveBeenCalled();
  delivery.acknowledge(page, 999);
  // The number is unknown, but any whole number proves that the page is alive. The second one
  // finds it already taken back, so it is told only once that it missed something.
  delivery.acknowledge(page, 999);
  expect(page.tellMissed).toHaveBeenCalledOnce();
  delivery.broadcast(push);
  expect(page.received).toHaveLength(3);
});

test("a page gets pushes only once it is ready, and again after a reload", async () => {
  const page = pages[0] as Page;
  pages = [page];
  page.ready = false;
  // A page that isn't ready counts as done and gets nothing.
  expect(await settled(delivery.broadcast(push))).toBe(true);
  page.ready = true;
  delivery.recover(page);
  const pending = delivery.broadcast(push);
  page.ready = false;
  // Not permanent: the pending delivery is released, but the page stays watched so that `back` can
  // take it up again.
  page.lost(false);
  expect(await settled(pending)).toBe(true);
  expect(page.watched).toBe(true);
  page.ready = true;
  page.back();
  delivery.broadcast(push);
  // The push that was pending when the page got lost and the one after its return; the first
  // broadcast never reached it.
  expect(page.received).toHaveLength(2);
});

test.each<[string, (page: Page) => void]>([
  ["closes", (page) => page.lost(true)],
  [
    "is no longer listed",
    () => {
      pages = [];
      // A broadcast to an empty list notices that a lane has no window left, and closes it
      // together with its pending delivery.
      delivery.broadcast(push);
    },
  ],
  ["is disposed of with the delivery", () => delivery.dispose()],
])("a window that %s holds nobody", async (_, leave) => {
  const page = pages[0] as Page;
  pages = [page];
  const pending = delivery.broadcast(push);
  leave(page);
  expect(await settled(pending)).toBe(true);
  expect(page.watched).toBe(false);
});

test("of the list of sessions a page gets what changed, and the whole list after a reload", () => {
  const page = pages[0] as Page;
  pages = [page];
  const row = (id: string) => ({ id, cwd: "/shop", title: id, createdAt: 1, updatedAt: 1 });
  // Answers the number of sessions in the push itself, the number of rows placed by the change and
  // the ids that are gone. The rows are made anew each time, so `a` counts as unchanged by its
  // content, not by being the same object.
  const tell = (...ids: string[]) => {
    const sessions = ids.map((id) => ({ ...row(id), status: "idle" as const }));
    delivery.broadcast({ kind: "sessions-changed", sessions });
    const { push, change } = page.received.at(-1) as PushEnvelope;
    return [push.kind === "sessions-changed" && push.sessions.length, change?.placed.length, change?.gone];
  };
  expect(tell("a", "b")).toEqual([2, undefined, undefined]);
  // From a, b to c, a: the push carries no sessions, one row is placed and `b` is gone.
  expect(tell("c", "a")).toEqual([0, 1, ["b"]]);
  page.lost(false);
  page.back();
  expect(tell("c", "a")).toEqual([2, undefined, undefined]);
  // Reporting ready is enough to get the whole list again, even if the page was never lost.
  delivery.recover(page);
  expect(tell("c")).toEqual([1, undefined, undefined]);
});

test("a failed send does not hold the broadcast", async () => {
  // `send` throws, which closes that page for good and settles its delivery; only the other page's
  // acknowledgement is still needed.
  (pages[0] as Page).broken = true;
  const broadcast = delivery.broadcast(push);
  delivery.acknowledge(pages[1] as Page, (pages[1] as Page).lastId);
  expect(await settled(broadcast)).toBe(true);
});
