/*
 * Checks how a rejected host request reaches the person, and when its message goes away. Both
 * tests make `sessions/setModel` fail for a session that was opened but isn't the one shown, then
 * follow the message in `notice` and `session.problem`.
 */
import { expect, test } from "vitest";
import type { RemoteWorkspace } from "../../../shared/remote/remote-workspace.ts";
import { openWorkbench } from "../workbench.fixture.ts";

const failing = { "sessions/setModel": () => Promise.reject(new Error("Not now.")) };

test("a failure elsewhere is told at the side until the person sees it there", async () => {
  const { conversation, go, notice, sessions } = openWorkbench(failing);
  const session = sessions.open("s1");
  await conversation.setModel(session, "atlas");
  expect(notice.value).toBe("Not now.");
  go.toSession("s1");
  // Showing the session ends only the notice; the problem itself stays with the session.
  expect([notice.value, session.problem.value]).toEqual([null, "Not now."]);
});

test("a failure is forgotten once the host is connected again, or the person has signed in", async () => {
  const cwd = "vorq-remote://estufa";
  let status = "disconnected";
  const { conversation, hosts, sessions, settings } = openWorkbench(
    {
      ...failing,
      "app/remote/list": () => ({ workspaces: [{ cwd, status, connectedAt: 1 } as RemoteWorkspace] }),
    },
    { hasSession: false, hasApiKey: false },
  );
  const session = sessions.open("s1");
  session.folder.value = cwd;
  for (const mend of [
    () => {
      status = "connected";
      return hosts.read();
    },
    () => settings.take({ ...settings.current.value, hasSession: true }),
  ]) {
    // Each round needs a new failure, as the mend before has cleared the last one. In the second,
    // the host is already connected, so only signing in can clear it.
    await conversation.setModel(session, "atlas");
    expect(session.problem.value).toBe("Not now.");
    await mend();
    expect(session.problem.value).toBeNull();
  }
});
