/*
 * Checks that the notice about a panel that can't be opened goes away as soon as it can, with a
 * workbench that runs on a recording.
 */
import { expect, test } from "vitest";
import { connectHost } from "../../host/bridge.ts";
import { playRecording } from "../../host/play-recording.ts";
import { panelArea } from "../area.ts";
import { createLayout } from "../kept/layout.ts";
import { createWorkbench } from "../workbench.ts";
import { tellPanelIsMissing } from "./missing-panel.ts";

test("who is told to open a session first is told so until one is open", async () => {
  const session = { id: "a", title: "a", cwd: "/work", status: "idle" as const, createdAt: 1, updatedAt: 1 };
  const vorq = playRecording({
    answers: { "sessions/list": { sessions: [session] }, "sessions/timeline": { entries: [] } },
  });
  // The test reads only the notice, so the panel needs no content that loads.
  const load = () => Promise.reject(new Error("Nobody looks at it."));
  const panel = panelArea({ id: "notes", icon: "globe", title: () => "Notes", offered: () => true, load });
  const layout = createLayout(undefined, undefined);
  const workbench = createWorkbench(connectHost(vorq, queueMicrotask), [panel], layout);
  await workbench.sessions.refresh(true);
  workbench.go.toSession(workbench.sessions.draft());
  tellPanelIsMissing(workbench, "notes", "Open a session.");
  expect(workbench.notice.value).toBe("Open a session.");
  // With a session open, the panel is among those of the workbench, so the condition given to
  // tellWhile ends and the notice is cleared.
  workbench.go.toSession("a");
  expect(workbench.notice.value).toBeNull();
});
