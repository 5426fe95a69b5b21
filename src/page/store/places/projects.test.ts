/*
 * Checks how project folders are read, suggested and picked, and when git is asked about them.
 * Some tests build the projects alone on a played host, others take them from a full workbench to
 * see which folder a session is really started in. The recorded requests matter as much as the
 * resulting signals, because much of what is checked is work that must not be done.
 */
import { expect, test } from "vitest";
import type { RepoInfo } from "../../../shared/git/repo-info.ts";
import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import { connectHost } from "../../host/bridge.ts";
import { playRecording } from "../../host/play-recording.ts";
import { newSession } from "../session/session.ts";
import { openWorkbench, write } from "../workbench.fixture.ts";
import { createProjects } from "./projects.ts";

test("whoever comes back sees a branch that was changed elsewhere, and git runs only for that", async () => {
  const branches: Record<string, string> = { "/one": "main", "/two": "main", "/free": "" };
  const looked: string[] = [];
  const vorq = playRecording({
    answers: {
      "workspace/recents": { dirs: Object.keys(branches) },
      "app/git/branches": ({ dirs }) => ({ branches: dirs.map((folder) => branches[folder] ?? null) }),
      "git/info": ({ cwd }) => {
        looked.push(cwd);
        const isDetached = branches[cwd] === "";
        // A detached folder has a currentBranch here, while the cheap branches answer for it stays
        // empty. The comparison has to allow for that, or /free would be looked at on each read.
        return { repo: { currentBranch: branches[cwd] || "a1b2c3d", isDetached } as RepoInfo };
      },
    },
  });
  const projects = createProjects(connectHost(vorq, queueMicrotask));
  await projects.read();
  // No repository is known before the first look, so there is no branch to compare.
  expect(looked).toEqual([]);
  for (const folder of Object.keys(branches)) await projects.look(folder);
  branches["/two"] = "next";
  looked.length = 0;
  // The first read finds that /two moved and looks at it, which stores the new branch; the second
  // then finds no difference.
  await projects.read();
  await projects.read();
  expect(looked).toEqual(["/two"]);
  expect(projects.repositories.value.get("/two")?.currentBranch).toBe("next");
});

test("for the branch alone, git doesn't compare all files again", async () => {
  const { projects, requests } = openWorkbench({
    "git/info": ({ isBrief }) => ({
      repo: { currentBranch: isBrief ? "next" : "main", isDirty: !isBrief } as RepoInfo,
    }),
  });
  // Brief is asked for both times, but the first request goes out in full because nothing is known
  // of /shop yet. The second keeps the isDirty found by the first, although its own answer says
  // false.
  await projects.look("/shop", true);
  await projects.look("/shop", true);
  expect(requests("git/info")).toMatchObject([{ isBrief: false }, { isBrief: true }]);
  expect(projects.repositories.value.get("/shop")).toEqual({ currentBranch: "next", isDirty: true });
});

test("a new session begins where the last one did, also when it is sent before the folders are known", async () => {
  const { projects, sessions, conversation, requests } = openWorkbench({
    "workspace/recents": { dirs: ["/shop", "/blog"] },
    "app/git/worktrees": { worktrees: [] },
    "git/info": {},
    "agent/start": ({ draftId }) => ({ sessionId: `of ${draftId}` }),
  });
  const begin = async (folder?: string) => {
    const session = sessions.draft();
    if (folder) projects.choose(session, folder);
    write(session, "go");
    await conversation.send(session);
  };
  // Not awaited, so the first session is sent while the folders are still being read; settling it
  // has to wait for them before it can take /shop.
  void projects.read();
  await begin();
  await begin("/blog");
  // Settling the second session moved /blog to the front of the recent folders, so it is suggested
  // here.
  await begin();
  expect(requests("agent/start").map((params) => (params as { cwd: string }).cwd)).toEqual([
    "/shop",
    "/blog",
    "/blog",
  ]);
});

test("a new session begins in the project in sight, but what is written keeps its folder", async () => {
  const { projects, sessions } = openWorkbench({
    "workspace/recents": { dirs: ["/shop", "/blog"] },
    "app/git/worktrees": ({ dirs }) =>
      dirs.includes("/blog-fix") ? { worktrees: ["/blog-fix"], checkouts: ["/blog"] } : { worktrees: [] },
  });
  await projects.read();
  await projects.findCopies(["/shop", "/blog-fix"]);
  const folderFrom = (folder: string) => {
    // The session in sight needs an id, since stayWith passes over one that has none.
    const inSight = newSession("d", "s", folder);
    projects.stayWith(inSight, sessions.draft());
    projects.suggest(sessions.draft());
    return sessions.draft().folder.value;
  };
  // A working copy that the host made for a session does not count as a project.
  expect(["/gone", "/blog", CLOUD_FOLDER, "/shop", "/blog-fix"].map(folderFrom)).toEqual([
    ...["/shop", "/blog", CLOUD_FOLDER, "/shop", "/blog"],
  ]);
  // The draft still has /blog from the last step, and with text in it neither stayWith nor suggest
  // changes that.
  write(sessions.draft(), "half a thought");
  expect(folderFrom("/shop")).toBe("/blog");
});

test("who finds no dialog to pick a folder in asks for another", async () => {
  const { projects, requests } = openWorkbench({ "workspace/pickFolder": { path: "/shop" }, "git/info": {} });
  // Both calls are made before either is answered, and each must send its own request instead of
  // sharing the pending one.
  expect(await Promise.all([projects.pick(), projects.pick()])).toEqual(["/shop", "/shop"]);
  expect(requests("workspace/pickFolder")).toHaveLength(2);
});
