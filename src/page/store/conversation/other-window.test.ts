/*
 * Checks what becomes of a message that waits while the session runs in another window. No `done`
 * event arrives here for such a run: its end shows only in the pushed session list, and how it
 * ended only in the timeline.
 */
import { expect, test, vi } from "vitest";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import { META, openWorkbench, user, write } from "../workbench.fixture.ts";

const stopped: TimelineItem = { kind: "note", note: { type: "cancelled" }, partId: "n" };

test.each([
  ["is sent when that has ended", [], 1],
  ["waits for the person when that was stopped", [stopped], 0],
])("a message written during another window's run %s", async (_, end, sent) => {
  const entries = [user(0, "First")];
  const { conversation, sessions, vorq, requests } = openWorkbench({
    "sessions/timeline": () => ({ entries: [...entries] }),
    "agent/start": { sessionId: "s1" },
  });
  await sessions.refresh(true);
  const session = sessions.open("s1");
  await vi.waitFor(() => expect(session.history.value).toBe("read"));
  vorq.play.push({ kind: "sessions-changed", sessions: [{ ...META, status: "running", elsewhere: true }] });
  await vi.waitFor(() => expect(session.status.value).toBe("running"));
  write(session, "Second");
  await conversation.send(session);
  expect(session.followUps.value).toHaveLength(1);

  // The ending must be in the timeline before the push that makes the page look for it.
  entries.push(...end);
  vorq.play.push({ kind: "sessions-changed", sessions: [META] });
  // In the stopped case nothing should happen, so there is no change to wait for.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([requests("agent/start").length, session.followUps.value.length]).toEqual([sent, 1 - sent]);
});
