/*
 * Ends a page and begins the next one on the same storage, to check which unsent texts and choices
 * come back. A workbench runs on played host answers, with one draft prepared in it; again saves
 * the layout and begins anew with that storage. The session list handed to the new page tells it
 * what has started meanwhile: a draft's id among a session's formerIds marks that draft as begun.
 */
import { expect, test, vi } from "vitest";
import type { RepoInfo } from "../../../shared/git/repo-info.ts";
import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import { cloudChoice } from "../../areas/cloud/state.ts";
import { gitChoiceOf } from "../../areas/code/new-session/git-choice.ts";
import { connectHost } from "../../host/bridge.ts";
import { playRecording } from "../../host/play-recording.ts";
import { createLayout } from "../kept/layout.ts";
import { memory } from "../kept/storage.fixture.ts";
import { nextMode, type Session } from "../session/session.ts";
import { META, user, write } from "../workbench.fixture.ts";
import { createWorkbench } from "../workbench.ts";
import { NOTHING_WRITTEN } from "../writing/writing.ts";

/** What a page finds that begins with this storage. */
async function begin(storage = memory(), sessions: readonly SessionMeta[] = []) {
  // agent/start never settles, so a request that is sent stays one that is being started until the
  // page ends. That is why the tests put void before send: awaiting it would hang.
  const vorq = playRecording({
    answers: {
      "workspace/recents": { dirs: ["/shop", "/blog"] },
      "app/git/worktrees": { worktrees: [] },
      "sessions/list": { sessions: [...sessions] },
      "git/info": { repo: { currentBranch: "main" } as RepoInfo },
      "git/branches": { branches: ["main", "next"] },
      "agent/start": () => new Promise(() => {}),
    },
  });
  const host = connectHost(vorq, queueMicrotask);
  const layout = createLayout(storage, memory());
  const workbench = createWorkbench(host, [], layout);
  // The recent folders have to be known before suggest, which gives the draft the first of them,
  // /shop.
  await workbench.projects.read();
  const session = workbench.sessions.draft();
  workbench.projects.suggest(session);
  // The layout is saved first, since the storage is what the next page starts from. Without a list
  // that page finds no sessions, as undefined takes begin's default.
  const again = (listed?: readonly SessionMeta[]) => {
    layout.save();
    return begin(storage, listed);
  };
  return { ...workbench, session, again, vorq };
}

const placeOf = ({ folder, mode, model }: Session) => [folder.value, mode.value, model.value];

test("a request that waits in the console is still for the same place, mode and model after a restart", async () => {
  // /gone and the remote folder are not among the recent folders, yet they come back: begin calls
  // suggest on each page, and that must not replace the folder of a kept text.
  for (const folder of ["/blog", "/gone", "remote://gone/srv", ""]) {
    const first = await begin();
    first.projects.choose(first.session, folder);
    first.session.mode.value = "plan";
    first.session.model.value = "atlas";
    write(first.session, "remove the old logs");
    const second = await first.again();
    expect(placeOf(second.session)).toEqual([folder, "plan", "atlas"]);
    // Without the text, the next session is like any other.
    write(second.session, "");
    expect(placeOf((await second.again()).session)).toEqual(["/shop", "build", undefined]);
  }
});

test("a request for a plan that waits for the end of a run is one also after a restart", async () => {
  const first = await begin(memory(), [META]);
  const waiting = { ...NOTHING_WRITTEN, text: "remove the old logs", mode: "plan" } as const;
  // The message waits with its own mode, and the session's mode is never set here. After the
  // restart its text is in the console, and nextMode has to answer plan because of it.
  first.sessions.open("s1").followUps.value = [waiting];
  const second = await first.again([META]);
  const session = second.sessions.open("s1");
  expect([session.writing.value.text, nextMode(session)]).toEqual([waiting.text, "plan"]);
});

test("a request that was being started when the page ended returns with its place", async () => {
  const first = await begin();
  first.projects.choose(first.session, "/blog");
  first.session.mode.value = "plan";
  write(first.session, "go");
  void first.conversation.send(first.session);
  // The start is unanswered and the next page's list is empty, so the request counts as not begun
  // and returns. The model is undefined as none was chosen.
  const { session } = await first.again();
  expect([session.writing.value.text, ...placeOf(session)]).toEqual(["go", "/blog", "plan", undefined]);
});

test("what a session was begun with is not left to the next one when the page ended right after", async () => {
  const first = await begin();
  first.session.mode.value = "plan";
  first.session.model.value = "atlas";
  write(first.session, "go");
  // This time the list has a session that was this draft, so the request did begin. Its text must
  // not return, nor may its mode and model pass to the next draft.
  const second = await first.again([{ ...META, formerIds: [first.session.draftId] }]);
  await second.sessions.readList();
  const { writing } = second.session;
  expect([writing.value.text, ...placeOf(second.session)]).toEqual(["", "/shop", "build", undefined]);
});

test("an edited request is kept from the moment it is sent, since its place in the conversation goes", async () => {
  const storage = memory();
  const { conversation, sessions } = await begin(storage, [META]);
  void conversation.edit(sessions.open("s1"), 0, { ...NOTHING_WRITTEN, text: "create a shop" });
  // One microtask is all the page gets. The next page is begun without again, whose saving would
  // hide that a text had not been stored when it was sent.
  await Promise.resolve();
  // The page ends without a moment to save anything.
  expect((await begin(storage)).layout.draftOf("s1").text).toBe("create a shop");
});

test("a text stays with the folder for which it was begun, whatever is used meanwhile", async () => {
  const { projects, session, sessions } = await begin();
  write(session, "half a thought");
  const other = sessions.open("s1");
  projects.choose(other, "/blog");
  await projects.settle(other);
  projects.suggest(session);
  // The first recent folder is now /blog, which suggest would offer to a new draft. The draft with
  // a text keeps /shop.
  expect([projects.recent.value[0], session.folder.value]).toEqual(["/blog", "/shop"]);
});

test("a separate copy that was asked for is made also when a large folder tells its branches late", async () => {
  const { conversation, host, session, vorq } = await begin();
  const git = gitChoiceOf(host, session);
  git.separate(true);
  git.read("/shop", true);
  write(session, "go");
  // chosen is called while the reading is still under way, so the base branch has to be found
  // before the start goes out. It is main, the current branch in the git/info answer.
  void conversation.send(session, git.chosen());
  await vi.waitFor(() => {
    const started = vorq.calls.find(({ method }) => method === "agent/start");
    expect(started?.params).toMatchObject({ git: { worktree: true, baseBranch: "main" } });
  });
});

test("the branch and the cloud's repositories come back with the text", async () => {
  const first = await begin();
  const read = async ({ host, session }: typeof first) => {
    const git = gitChoiceOf(host, session);
    git.read("/shop", true);
    await vi.waitFor(() => expect(git.branches.value).toEqual(["main", "next"]));
    return git;
  };
  write(first.session, "go");
  const git = await read(first);
  expect(git.chosen()).toBeUndefined();
  git.separate(true);
  git.newBranch.value = "mine";
  // The test never sets baseBranch: it comes from the current branch and is kept with the rest, so
  // the next page has it before it has read any branches.
  const chosen = { worktree: true, branch: "mine", baseBranch: "main" };
  const second = await first.again();
  // Also when the request is sent before the branches are known.
  expect(gitChoiceOf(second.host, second.session).chosen()).toEqual(chosen);
  expect((await read(second)).chosen()).toEqual(chosen);

  second.projects.choose(second.session, CLOUD_FOLDER);
  const cloud = cloudChoice(second.session);
  cloud.environment.value = { environmentId: 7, name: "Ana" };
  cloud.repositories.value = [{ repositoryId: 1, ref: "next" }];
  cloud.needsSetup.value = true;
  const third = cloudChoice((await second.again()).session);
  expect([third.environment.value, third.repositories.value, third.needsSetup.value]).toEqual([
    { environmentId: 7, name: "Ana" },
    [{ repositoryId: 1, ref: "next" }],
    true,
  ]);
});

test("a chat's question waits for the model that was chosen for it", async () => {
  const first = await begin();
  const chat = first.chats.unsent.value;
  chat.model.value = "atlas";
  chat.text.value = "why?";
  const { chats } = await first.again();
  expect([chats.unsent.value.text.value, chats.unsent.value.model.value]).toEqual(["why?", "atlas"]);
});

test("what is begun next stays as it is when a request with a picture from before a restart has begun", async () => {
  const first = await begin();
  const attachments = [{ path: "/a.png", width: 1, height: 1 }];
  first.session.writing.value = { text: "What is this?", references: [], attachments };
  const { conversation, projects, session, sessions, vorq } = await first.again();
  // The draft keeps its id over the restart. The pushes below name this id, and so the listed
  // session is recognised as the request that is sent here.
  expect(session.draftId).toBe(first.session.draftId);
  void conversation.send(session);
  const next = sessions.draft();
  projects.choose(next, "/blog");
  // This is also how the request just sent begins, but it is a text of its own and must not be
  // taken for a remainder of that one.
  write(next, "What");
  vorq.play.push({ kind: "session-adopted", draftId: session.draftId, sessionId: "s1", turnId: "t" });
  vorq.play.push({ kind: "sessions-changed", sessions: [{ ...META, formerIds: [session.draftId] }] });
  await vi.waitFor(() => expect(sessions.list.value).toHaveLength(1));
  expect([next.writing.value.text, next.isPlaced]).toEqual(["What", true]);
});

test("what is begun after a request with a picture that had begun as the page ended is a session of its own", async () => {
  const first = await begin();
  const attachments = [{ path: "/a.png", width: 1, height: 1 }];
  first.session.writing.value = { text: "What is this?", references: [], attachments };
  void first.conversation.send(first.session);
  const listed = [{ ...META, formerIds: [first.session.draftId] }];
  const second = await first.again(listed);
  await second.sessions.readList();
  // The first text's start never answers, so the second has to wait. followUps then has one entry,
  // whose key must not be the id of the session that the earlier page began.
  for (const text of ["Another thing", "And this"]) {
    write(second.session, text);
    void second.conversation.send(second.session);
  }
  second.vorq.play.push({ kind: "sessions-changed", sessions: listed });
  await vi.waitFor(() => expect(second.layout.followUps().size).toBe(1));
  expect(second.layout.followUps().has(META.id)).toBe(false);
  const { session, sessions } = await second.again(listed);
  await sessions.readList();
  // Neither text is known to have begun, so both return, the sent one before the waiting one, with
  // a blank line between them.
  expect(session.writing.value.text).toBe("Another thing\n\nAnd this");
});

test("a text written after a request stays when that is dated later, as after a clock was set back", async () => {
  const storage = memory();
  // This is dated an hour ahead and has the same words as the text written below. Together these
  // must not make that text count as already sent.
  const entries = [{ ...user(0, "go on"), at: Date.now() + 3_600_000 }];
  const openPage = async () => {
    const answers = { "sessions/list": { sessions: [META] }, "sessions/timeline": { entries } };
    const layout = createLayout(storage, memory());
    const host = connectHost(playRecording({ answers }), queueMicrotask);
    const session = createWorkbench(host, [], layout).sessions.open("s1");
    await vi.waitFor(() => expect(session.history.value).toBe("read"));
    return { layout, session };
  };
  const { layout, session } = await openPage();
  write(session, "go on");
  layout.save();
  expect((await openPage()).session.writing.value.text).toBe("go on");
});
