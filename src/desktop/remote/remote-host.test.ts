/*
 * Tests remote sessions from the desktop's side down to files and processes on a host, while the
 * connection is cut, the host is out of reach or its daemon is killed. One world and one gateway
 * serve all tests, so what a test leaves on the host can still be there for the next; only the
 * desktops are closed in between. Most tests attach a workspace, start a turn, disturb something,
 * and then compare the desktop's registry and timeline with what should have survived. Counts of
 * the events heard so far separate old events from those that follow a disturbance.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { formerIdsOf } from "../../host/sessions/registry-entry.ts";
import { saveDesktopSettings } from "../../host/settings/desktop-settings.ts";
import type { SessionTimeline } from "../../shared/protocol/agent-events.ts";
import { ACCOUNT_PROVIDER, GATEWAY_KEY_PROVIDER } from "../../shared/remote/remote-workspace.ts";
import { ESTUFA, type RemoteDesktop, RemoteWorld } from "./remote.fixture.ts";

let world: RemoteWorld;
let gateway: Gateway;
beforeAll(async () => {
  [world, gateway] = await Promise.all([RemoteWorld.make(), startGateway()]);
});
afterEach(() => world.closeDesktops());
// If either of the two failed to start, neither variable was assigned, hence the optional calls.
afterAll(async () => {
  await world?.close();
  await gateway?.close();
});

/**
 * Counts on through the whole file, so that no two attachments share a request id.
 */
let attachments = 0;
/**
 * The settings are saved anew each time, before attaching, because the test with the lent account
 * replaces the key by a cookie.
 */
const attach = (desktop: RemoteDesktop, provider = GATEWAY_KEY_PROVIDER) => {
  saveDesktopSettings({ baseUrl: gateway.baseUrl, apiKey: "practice" });
  return desktop.workspaces.attach({
    ...{ requestId: `attach-${++attachments}`, target: ESTUFA, root: "~/dados" },
    provisioning: {
      ...{ skills: [], plugins: [], mcpServers: [], providers: [provider] },
      includeCredentials: true,
    },
  });
};
/**
 * The name decides both ids: "lost" gives draft-lost and turn-lost. Using a name twice therefore
 * submits the same turn again, which one test does on purpose.
 */
const start = (desktop: RemoteDesktop, cwd: string, name: string, prompt: string) =>
  desktop.harness.start({ draftId: `draft-${name}`, turnId: `turn-${name}`, cwd, prompt });
/**
 * Texts of the person's requests in order; other entries become empty lists and vanish. Comparing
 * the whole list shows a lost request as well as a doubled one.
 */
const requestsOf = ({ entries }: SessionTimeline) =>
  entries.flatMap((item) => (item.kind === "user" ? item.text : []));

test("a turn goes on while the connection is lost, and nothing of it is missing afterwards", async () => {
  const desktop = world.desktop();
  const { cwd } = await attach(desktop);
  // The command can't end before the file "pronto" exists, so the test decides when the turn may
  // finish. The second part records the mask with which the agent creates files.
  const prompt = "rode `until [ -e pronto ]; do sleep 0.1; done; umask > direitos`";
  const started = start(desktop, cwd, "lost", prompt);
  const { request } = await desktop.hears("permission-asked");
  const { sessionId } = await started;
  expect(desktop.adopted).toEqual([{ draftId: "draft-lost", sessionId }]);
  expect(request.sessionID).toBe(sessionId);
  await desktop.harness.replyPermission(sessionId, request.id, "once");
  await desktop.hears("permission-resolved");

  // Events up to here don't count for the waits that follow the cut.
  const before = desktop.heard.length;
  world.host.cut();
  // Written only after the cut, so the turn can't have ended while the first connection still
  // stood.
  writeFileSync(world.path("dados/pronto"), "");
  // The turn may be over by the time the desktop is connected again, so both states are right.
  expect(await desktop.hears("status", before)).toMatchObject({
    status: expect.stringMatching("running|done"),
  });
  await desktop.hears("done", before);
  // Files that the agent writes get the same rights as those that the person writes there.
  const mask = Number.parseInt(readFileSync(world.path("dados/direitos"), "utf8"), 8);
  // The shell prints the mask in octal: "0022" is read as 18. A mask of 077, which the install
  // script sets for itself, would come out as 63.
  expect(mask).toBe(process.umask());
  const timeline = await desktop.harness.timeline(sessionId);
  expect(requestsOf(timeline)).toEqual([prompt]);
  expect(timeline.entries.at(-1)).toMatchObject({
    kind: "assistant",
    text: expect.stringContaining("Rodei"),
  });
});

test("a host where something works is looked for until it is back, and tells what waits there", async () => {
  const desktop = world.desktop();
  const { id, cwd } = await attach(desktop);
  const started = start(desktop, cwd, "away", "rode `sleep 60`");
  await desktop.hears("permission-asked");
  const { sessionId } = await started;
  const before = desktop.heard.length;
  // Polls every 5 ms because a state may last only briefly between two tries.
  const becomes = (status: string) =>
    vi.waitUntil(() => desktop.workspaces.get(id)?.status === status, { timeout: 5000, interval: 5 });
  world.host.isReachable = false;
  world.host.cut();
  await becomes("error");
  // Longer than the workspace itself tries.
  await new Promise((done) => setTimeout(done, 700));
  world.host.isReachable = true;
  // The same question is heard a second time, since nobody has answered it and the turn still
  // waits for it.
  const { request } = await desktop.hears("permission-asked", before);
  expect(request.sessionID).toBe(sessionId);
  // A connection that breaks at once has used up all its tries.
  world.host.cut();
  // The error has to be seen first: the status before the cut was "connected" already, so the last
  // wait alone could pass without any reconnection.
  await becomes("error");
  await becomes("connected");
});

test("a request that is stopped while its host is away ends there as soon as that is back", async () => {
  const desktop = world.desktop();
  const { id, cwd } = await attach(desktop);
  // The handler is attached at once because the start may fail long before it is awaited. How it
  // ends doesn't matter here, only that it ends.
  const started = start(desktop, cwd, "stopped", "rode `sleep 60`").catch(() => undefined);
  // The host gets the request, but no word of it comes back.
  await new Promise((done) => setTimeout(done, 5));
  world.host.isReachable = false;
  world.host.cut();
  // Longer than the workspace itself tries.
  await new Promise((done) => setTimeout(done, 1200));
  // The draft's id is the only name at hand, as no session id has come back.
  await desktop.harness.cancel("draft-stopped");
  await started;
  world.host.isReachable = true;
  await vi.waitUntil(() => desktop.workspaces.get(id)?.status === "connected", { timeout: 10_000 });
  const connection = await desktop.workspaces.connection(id);
  const isRunning = async () => {
    // Asks the host itself, since the desktop's own view could already call the turn stopped while
    // it still runs there.
    const there = (await connection.request("agent/sessions")) as { draftId: string; running: boolean }[];
    return there.some(({ draftId, running }) => draftId === "draft-stopped" && running);
  };
  // The cancellation may reach the host a little after the connection is back, so the question is
  // repeated until the answer fits.
  await vi.waitFor(async () => expect(await isRunning()).toBe(false));
});

test("a start whose answer was lost is found again, and runs once", async () => {
  const desktop = world.desktop();
  const { cwd } = await attach(desktop);
  const started = start(desktop, cwd, "cut", "liste os arquivos");
  // The host has named the session, but not yet said that it took the turn.
  await vi.waitUntil(() => desktop.adopted.length > 0, { interval: 1 });
  world.host.cut();
  const { sessionId } = await started;
  // A single entry shows that finding the session again didn't announce it a second time.
  expect(desktop.adopted).toEqual([{ draftId: "draft-cut", sessionId }]);
  // If the answer came before the cut, this request is the first to find the connection gone.
  const entries = () =>
    desktop.harness.timeline(sessionId).then(
      (timeline) => timeline.entries,
      () => [],
    );
  // More than one entry means that something has followed the request. A timeline that can't be
  // read yet counts as empty, so the wait goes on.
  await vi.waitUntil(async () => (await entries()).length > 1, { timeout: 10_000 });
  expect(requestsOf(await desktop.harness.timeline(sessionId))).toEqual(["liste os arquivos"]);
  // Same name, same draft and turn: the repeated submission is refused and doesn't run again.
  await expect(start(desktop, cwd, "cut", "liste os arquivos")).rejects.toThrow("already submitted");
});

test("a killed daemon leaves a turn that has ended and can be gone on with", async () => {
  const desktop = world.desktop();
  const { cwd } = await attach(desktop);
  const started = start(desktop, cwd, "killed", "rode `sleep 60`");
  await desktop.hears("permission-asked");
  const { sessionId } = await started;
  const before = desktop.heard.length;
  // Unlike a cut, this ends the daemon, so the turn can't go on and has to be reported as failed.
  world.host.kill();
  expect(await desktop.hears("status", before)).toMatchObject({ status: "error" });
  expect(requestsOf(await desktop.harness.timeline(sessionId))).toEqual(["rode `sleep 60`"]);
  const killed = desktop.heard.length;
  // Passing the session's id, here also as the draft, continues the existing conversation; the
  // timeline below must hold both requests.
  await desktop.harness.start({
    ...{ draftId: sessionId, turnId: "turn-next", sessionId, cwd, prompt: "liste os arquivos" },
  });
  await desktop.hears("done", killed);
  const timeline = await desktop.harness.timeline(sessionId);
  expect(requestsOf(timeline)).toEqual(["rode `sleep 60`", "liste os arquivos"]);
});

test("a conversation gets a twin beside it, goes back to an earlier request, and is deleted on both sides", async () => {
  const desktop = world.desktop();
  const { cwd } = await attach(desktop);
  const { sessionId } = await start(desktop, cwd, "first", "liste os arquivos");
  await desktop.hears("done");
  // The last argument keeps the source: both ids are in the registry afterwards, and the original
  // still has its request.
  const twin = await desktop.harness.branch(sessionId, 0, true);
  expect(new Set(desktop.registry.readRegistry().keys())).toEqual(new Set([sessionId, twin.sessionId]));
  expect(requestsOf(await desktop.harness.timeline(sessionId))).toEqual(["liste os arquivos"]);
  await desktop.harness.close(twin.sessionId);

  // Going back replaces the session: the result has a new id, the registry holds only that one,
  // and the old id can't be read any more.
  const rewound = await desktop.harness.rewindTurn(sessionId, 0, false);
  expect(rewound).toMatchObject({ forked: true });
  const fork = rewound.sessionId ?? "";
  expect([...desktop.registry.readRegistry().keys()]).toEqual([fork]);
  // Turn 0 is the first request, and going back to before it leaves none.
  expect(requestsOf(await desktop.harness.timeline(fork))).toEqual([]);
  await expect(desktop.harness.timeline(sessionId)).rejects.toThrow("Sessão remota não encontrada.");
  await desktop.harness.close(fork);
  expect(desktop.registry.readRegistry().size).toBe(0);
  // The registry speaks only for the desktop. The empty list from the host shows that the
  // deletions were carried out there too.
  const connection = await desktop.workspaces.connection(desktop.workspaces.list()[0]?.id ?? "");
  expect(await connection.request("agent/sessions")).toEqual([]);
});

test("what the person has chosen for a session holds at its host, also for what begins there by itself", async () => {
  const desktop = world.desktop();
  const { cwd } = await attach(desktop);
  const { sessionId } = await start(desktop, cwd, "first", "liste os arquivos");
  await desktop.hears("done");
  const modes = { mode: "plan", permissionMode: "always-ask" } as const;
  await desktop.harness.setModes(sessionId, modes);
  // Read back through the timeline and compared in these two fields only.
  expect(await desktop.harness.timeline(sessionId)).toMatchObject(modes);
});

test("an answer that is lost with the connection comes all the same, and nothing is done twice", async () => {
  const desktop = world.desktop();
  const { cwd } = await attach(desktop);
  const { sessionId } = await start(desktop, cwd, "edited", "liste os arquivos");
  await desktop.hears("done");
  // Pinned before the rewind, so that the test can tell whether the mark moves on to the new id.
  desktop.registry.setSessionPinned(sessionId, true);
  const rewinding = desktop.harness.rewindTurn(sessionId, 0, false);
  // A short wait lets the request leave before the line breaks. Should the answer be quicker than
  // the cut, the expectations below hold all the same.
  await new Promise((sent) => setTimeout(sent, 5));
  world.host.cut();
  const { sessionId: fork = "" } = await rewinding;
  // A rewind carried out twice could leave a second session here.
  expect([...desktop.registry.readRegistry().keys()]).toEqual([fork]);
  // The old id must still lead to the new session, for whoever kept it.
  expect(desktop.registry.currentSessionId(sessionId)).toBe(fork);
  expect(desktop.registry.getEntry(fork)?.pinned).toBe(true);
  expect(requestsOf(await desktop.harness.timeline(fork))).toEqual([]);
});

test("a session whose earlier request was written anew as the desktop ended is found under its new id", async () => {
  const earlier = world.desktop();
  const { id, cwd } = await attach(earlier);
  const { sessionId } = await start(earlier, cwd, "unheard", "liste os arquivos");
  await earlier.hears("done");
  earlier.registry.setSessionPinned(sessionId, true);
  // The registry entry holds the id by which the host knows the session, and a direct request has
  // to use that one.
  const there = earlier.registry.getEntry(sessionId)?.remote?.sessionId;
  const connection = await earlier.workspaces.connection(id);
  // Sent straight over the connection and not through the harness, which would otherwise deal with
  // the answer. With keepSource false the new session takes the place of the old one.
  await connection.request("agent/branch", { sessionId: there, turnIndex: 0, keepSource: false });

  const desktop = world.desktop(undefined, earlier);
  // The old id is asked for first and must fail; after that the registry holds exactly one
  // session, under another id and with its pin.
  await expect(desktop.harness.timeline(sessionId)).rejects.toThrow();
  const [present = "", ...others] = desktop.registry.readRegistry().keys();
  expect(others).toEqual([]);
  expect(desktop.moved).toEqual([{ from: sessionId, to: present }]);
  expect(desktop.registry.getEntry(present)?.pinned).toBe(true);
  expect(requestsOf(await desktop.harness.timeline(present))).toEqual([]);
});

test("what works on a host is heard of right after a start, and ends when the host is forgotten", async () => {
  const earlier = world.desktop();
  const { id, cwd } = await attach(earlier);
  // The loop never ends by itself and adds a line about every tenth of a second, so the file shows
  // whether it still runs.
  const loop = "rode `while sleep 0.1; do date >> horas.txt; done`";
  const { sessionId } = await start(earlier, cwd, "left", loop);
  await earlier.hears("permission-asked");

  const desktop = world.desktop(undefined, earlier);
  // Nothing is awaited since the desktop was made, so this answer can't come from the host: it
  // rests on what the earlier desktop left.
  expect(desktop.harness.activeSessions(desktop.registry.readRegistry())).toEqual(new Set([sessionId]));
  const { request } = await desktop.hears("permission-asked");
  await desktop.harness.replyPermission(sessionId, request.id, "once");
  const hours = world.path("dados/horas.txt");
  await vi.waitUntil(() => existsSync(hours));
  await desktop.workspaces.forget(id);
  // In 400 ms a living loop would add several lines, so an unchanged file means that the process
  // has ended and not merely that the desktop has let go of it.
  const written = readFileSync(hours, "utf8");
  await new Promise((done) => setTimeout(done, 400));
  expect(readFileSync(hours, "utf8")).toBe(written);
  expect(desktop.harness.activeSessions(desktop.registry.readRegistry())).toEqual(new Set());
});

test("a session that began as the desktop ended is listed after its next start, though nobody asks for it", async () => {
  const earlier = world.desktop();
  const { id, cwd } = await attach(earlier);
  const connection = await earlier.workspaces.connection(id);
  // Kept before the spy takes its place, so that the replacement can still reach the host.
  const request = connection.request.bind(connection);
  let breakLine = () => {};
  // Other methods pass through. A start does reach the host, but its caller gets a promise that
  // settles only when breakLine rejects it, as if the line had gone silent.
  vi.spyOn(connection, "request").mockImplementation((method, ...more) => {
    const answer = request(method, ...more);
    if (method !== "agent/start") return answer;
    // From now on nothing that the host says is heard.
    answer.catch(() => undefined);
    earlier.harness.dispose();
    return new Promise((_, fail) => {
      breakLine = () => fail(new Error("Remote connection closed"));
    });
  });
  const started = start(earlier, cwd, "unheard-of", "liste os arquivos");
  const search = ["-rq", "--include=sessions.json", "draft-unheard-of", world.path(".vorq-code")];
  // grep ends with 0 once a sessions.json on the host contains the draft's id. Only then is the
  // session recorded there, and the earlier desktop may go.
  await vi.waitUntil(() => spawnSync("grep", search).status === 0, { timeout: 15_000 });
  earlier.close();
  breakLine();
  await expect(started).rejects.toThrow();
  // The earlier desktop never learned of the session, so the next one can't have it from there.
  expect(earlier.adopted).toEqual([]);

  const desktop = world.desktop(undefined, earlier);
  const sessions = () => [...desktop.registry.readRegistry().values()];
  // No timeline or session is requested here: the new desktop has to find the session unprompted.
  await vi.waitUntil(() => sessions().length > 0, { timeout: 15_000 });
  // The former id ties the listed session to the draft from which it began.
  expect(sessions().flatMap(formerIdsOf)).toEqual(["draft-unheard-of"]);
});

test("coming back to a host writes down only what is new", async () => {
  const desktop = world.desktop();
  const { id, cwd } = await attach(desktop);
  await start(desktop, cwd, "back", "liste os arquivos");
  await desktop.hears("done");
  // Each write replaces the file, so the same inode means that nothing was written.
  const list = () => statSync(join(desktop.store, "sessions.json")).ino;
  const [before, heard] = [list(), desktop.heard.length];
  await desktop.workspaces.reconnect(id);
  // This event comes after the return to the host, so a needless write has had its occasion before
  // the files are compared.
  await desktop.hears("timeline-invalidated", heard);
  expect(list()).toBe(before);
});

test("a lent account answers until the host's program ends, and is written down nowhere", async () => {
  const desktop = world.desktop();
  const session = "practice-lent-session";
  const cookie = `better-auth.session_token=${session}`;
  // Replaces the key in the settings by a session cookie, and attaches with the account as the
  // only provider.
  const attachWithAccount = () => {
    const { baseUrl } = gateway;
    saveDesktopSettings({ baseUrl, sessionCookieHeader: cookie, sessionOrigin: new URL(baseUrl).origin });
    return attach(desktop, ACCOUNT_PROVIDER);
  };
  const { id, cwd } = await attachWithAccount();
  await start(desktop, cwd, "lent", "liste os arquivos");
  await desktop.hears("done");
  // Shows first that the cookie was really used; without this the two searches below would succeed
  // even if it had never been lent.
  expect(gateway.requests.some(({ headers }) => headers.cookie?.includes(session))).toBe(true);
  expect(spawnSync("grep", ["-r", session, world.host.home], { encoding: "utf8" }).stdout).toBe("");
  // Arguments of a process can be read by others on the same machine, so the session must not
  // appear there either.
  expect(execFileSync("ps", ["-ww", "-eo", "args"], { encoding: "utf8" })).not.toContain(session);

  // The account lived only in the program's memory. After the kill the workspace connects again,
  // but a new start finds nothing to answer with.
  world.host.kill();
  await desktop.workspaces.reconnect(id);
  await expect(start(desktop, cwd, "alone", "liste os arquivos")).rejects.toThrow(
    "não tem conta, chave nem provedor",
  );
});

test("two desktops on one host see nothing of each other", async () => {
  const [one, other] = [world.desktop(), world.desktop()];
  const [here, there] = [await attach(one), await attach(other)];
  // Both must be on the same host, or their not seeing each other would prove nothing.
  expect(here.serverId).toBe(there.serverId);
  const { sessionId } = await start(one, here.cwd, "one", "liste os arquivos");
  await one.hears("done");
  expect(other.heard).toEqual([]);
  await expect(other.harness.timeline(sessionId)).rejects.toThrow();
});

test("a new build takes the place of an idle daemon, and joins one that works as it is", async () => {
  const desktop = world.desktop();
  const workspace = await attach(desktop);
  const { sessionId } = await start(desktop, workspace.cwd, "update", "liste os arquivos");
  await desktop.hears("done");
  const wake = world.host.sleeper();
  const updated = world.desktop(await world.otherBuild(), desktop);
  const again = await updated.workspaces.reconnect(workspace.id);
  // The workspace keeps its id while the version changes: the idle daemon was replaced, and the
  // conversation is still readable below.
  expect([again?.id, again?.runtimeVersion]).toEqual([workspace.id, "0.2.0"]);
  wake();
  expect(requestsOf(await updated.harness.timeline(sessionId))).toEqual(["liste os arquivos"]);

  const started = start(updated, workspace.cwd, "busy", "rode `sleep 60`");
  await updated.hears("permission-asked");
  const busy = await started;
  // This desktop has the first build again, which differs from the one that is running.
  const next = world.desktop(undefined, updated);
  // The daemon has a turn waiting for permission, so it is joined with its own version, and the
  // open question reaches the new desktop.
  expect(await next.workspaces.reconnect(workspace.id)).toMatchObject({ runtimeVersion: "0.2.0" });
  await next.hears("permission-asked");
  // With the turn stopped the daemon is idle, so the next reconnection may replace it.
  await next.harness.cancel(busy.sessionId);
  const { runtimeVersion } = (await next.workspaces.reconnect(workspace.id)) ?? {};
  expect(runtimeVersion).not.toBe("0.2.0");
});

test("a release that was damaged is installed anew", async () => {
  const desktop = world.desktop();
  const workspace = await attach(desktop);
  const releases = world.path(".vorq-code/remote/runtimes");
  // The folder may hold releases of several builds from earlier tests, so the harness in each is
  // damaged.
  const harnesses = readdirSync(releases).map((release) => join(releases, release, "omp"));
  const whole = harnesses.map((file) => readFileSync(file));
  // Overwriting keeps the file's mode, so it can still be executed and only its digest gives the
  // damage away.
  for (const file of harnesses) writeFileSync(file, "#!/bin/sh\n");
  // A running daemon is joined without a check of its installation; for a new folder it is checked.
  await desktop.workspaces.forget(workspace.id);
  await attach(desktop);
  const repaired = harnesses.filter((file, index) =>
    readFileSync(file).equals(whole[index] ?? Buffer.alloc(0)),
  );
  // Only the release that belongs to this desktop is installed again; damaged ones of other builds
  // stay as they are.
  expect(repaired).toHaveLength(1);
});
