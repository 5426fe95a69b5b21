/*
 * Runs `RemoteWorkspaces` and the routing on top of it against a scripted connection, with a real
 * file in a temporary folder. Each successful attempt is recorded in `made`, through which a test
 * can drop the connection; `outcomes` decides how the coming attempts end. Calling `open` again on
 * the same file plays another window or the next start of the program. Time is real except in the
 * test of lost connections.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../host/files/temporary-folder.fixture.ts";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { RemoteTarget } from "../../../shared/sessions/remote-target.ts";
import type { ConnectedWorkspace, RemoteConnection } from "../connection/connect.ts";
import { remoteRouting } from "./routing.ts";
import { RemoteWorkspaces } from "./workspaces.ts";

const ESTUFA: RemoteTarget = { kind: "ssh", host: "estufa" };
const DEPLOYMENT = { directory: "/r", store: "/s", node: "/n", runtimeHash: "a".repeat(64) };

let folder: string;
let file: string;
/** What the next attempts come to: a server, or why there is none. */
let outcomes: (string | Error)[];
/**
 * Successful connections only, in order; `lose` settles `closed` as if the line had dropped.
 */
let made: { workspace: ConnectedWorkspace; signal: AbortSignal; lose(): void }[];
/**
 * Echoes its parameters, so a test can read from the answer what was sent to the host.
 */
const request = vi.fn(async (_method: string, params: unknown): Promise<unknown> => params);

beforeEach(() => {
  folder = temporaryFolder();
  file = join(folder, "remote-workspaces.json");
  outcomes = [];
  made = [];
  // The tests match English messages.
  setLanguage("en");
});
afterEach(() => {
  // Restored even if a test fails halfway; otherwise the timer inside `connect` would never fire
  // in later tests.
  vi.useRealTimers();
  setLanguage("pt-BR");
});

/**
 * `file` is read when this is called, so instances opened within one test share it. `resolve`
 * returns the target unchanged unless a test passes its own.
 */
const open = (resolve = async (target: RemoteTarget) => target) =>
  new RemoteWorkspaces({
    ...{ file, resolve },
    async connect(workspace, { signal, onProgress }) {
      onProgress("Checking…");
      // Keeps the attempt pending for a moment, which gives other callers time to join or cancel
      // it. With fake timers it ends only when time is advanced.
      await new Promise((done) => setTimeout(done, 1));
      // An empty script means success with the usual server, so most tests needn't set one.
      const outcome = outcomes.shift() ?? "server-1";
      if (outcome instanceof Error) throw outcome;
      // The promise runs its callback at once, so `lose` is already the real function when it is
      // stored in `made`.
      let lose = () => {};
      const closed = new Promise<void>((settle) => {
        lose = settle;
      });
      made.push({ workspace, signal, lose });
      // The root differs from the "~/dados" that was asked for, as a host answers with the real
      // path.
      const identity = { serverId: outcome, root: "/srv/dados", runtimeVersion: "1" };
      const connection = {
        identity,
        target: await resolve(workspace.target),
        deployment: DEPLOYMENT,
        closed,
        close: lose,
        request,
      };
      // Only the members needed here exist, hence the cast through `unknown`.
      return connection as unknown as RemoteConnection;
    },
  });
const attach = (workspaces: RemoteWorkspaces, requestId = "one") =>
  workspaces.attach({ requestId, target: ESTUFA, root: "~/dados" });

test("a connection that did not outlive the computer's sleep is made anew at once", async () => {
  const workspaces = open();
  await attach(workspaces);
  workspaces.checkConnections();
  expect(request).toHaveBeenLastCalledWith("remote/hello", undefined, expect.any(AbortSignal));
  // The first check was answered by the echo and kept the connection; this one fails, and the
  // second entry in `made` shows the new connection.
  request.mockRejectedValueOnce(new Error("No answer."));
  workspaces.checkConnections();
  await vi.waitUntil(() => made.length === 2);
});

test("what a host says of its sessions at work is written down in one go, and at the end", async () => {
  const workspaces = open();
  const { id } = await attach(workspaces);
  for (let number = 0; number < 300; number++) {
    workspaces.noteWork(`remote-${id}-${number}`, true);
    // Lets pending promise work run between the notes, so they don't arrive as one synchronous
    // batch.
    await null;
  }
  // A fresh instance knows just what is in the file, so this shows that nothing has been written
  // yet.
  expect(open().working()).toEqual([]);
  await vi.waitFor(() => expect(open().working()).toHaveLength(300), 5000);
  workspaces.noteWork(`remote-${id}-0`, false);
  // Must write the change that is still waiting: 300 sessions less the one that ended leaves 299.
  workspaces.dispose();
  expect(open().working()).toHaveLength(299);
});

test("the same target and folder are one workspace, also for the next run and beside other windows", async () => {
  // Both are opened before anything is saved, so `other` knows nothing of the workspace that `one`
  // adds and still must not erase it.
  const [one, other] = [open(), open()];
  const attached = await attach(one);
  expect(attached).toMatchObject({ root: "/srv/dados", label: "estufa · /srv/dados", status: "connected" });
  // Another request id but the same target and folder: the existing connection is used, so `made`
  // stays at 1.
  expect((await attach(one, "two")).id).toBe(attached.id);
  expect(made).toHaveLength(1);
  await other.attach({ requestId: "x", target: { kind: "ssh", host: "arquivo" }, root: "/" });

  const later = open();
  expect(later.list().map(({ target }) => target)).toEqual([ESTUFA, { kind: "ssh", host: "arquivo" }]);
  expect((await attach(later)).id).toBe(attached.id);
  // What was learned in the earlier run comes back from the file and is handed to the new attempt.
  expect(made.at(-1)?.workspace).toMatchObject({ serverId: "server-1", deployment: DEPLOYMENT });
  await later.forget(attached.id);
  // Forgetting removes the stored entry, so the same target gets a new id.
  expect((await attach(later)).id).not.toBe(attached.id);
});

test("a container that was made anew under the same name is another workspace", async () => {
  let container = "a".repeat(64);
  const named: RemoteTarget = { kind: "docker", container: "web" };
  // Reads `container` at the time of the call, so assigning it later plays a container made anew
  // under the same name.
  const workspaces = open(async () => ({ kind: "docker", container, name: "web" }));
  const attachWeb = (requestId: string) => workspaces.attach({ requestId, target: named, root: "~/app" });
  outcomes = [new Error("No room.")];
  await expect(attachWeb("none")).rejects.toThrow("No room.");
  // It was never connected, so it can still be any container with this name.
  container = "c".repeat(64);
  const first = await attachWeb("one");
  expect(first.target).toMatchObject({ container });
  // The name still leads to the same container, so the workspace is found again.
  expect((await attachWeb("two")).id).toBe(first.id);
  container = "b".repeat(64);
  const next = await attachWeb("three");
  expect(next.id).not.toBe(first.id);
  expect((await attachWeb("four")).id).toBe(next.id);
  // Two, from the containers "c" and "b"; the failed attempt with "a" left no third entry.
  expect(open().list()).toHaveLength(2);
});

test("whoever asks meanwhile shares the attempt, and only who began it can end it", async () => {
  const workspaces = open();
  const { id } = await attach(workspaces);
  // Without this the callers would get the open connection and no attempt would be there to share.
  workspaces.disconnect(id);
  const [first, second] = [new AbortController(), new AbortController()];
  // The first call begins the attempt, the others join it; the third has no signal and can't
  // cancel.
  const asked = [first, second, undefined].map((caller) => workspaces.connection(id, caller?.signal));
  second.abort();
  await expect(asked[1]).rejects.toThrow("Connection cancelled.");
  expect(await asked[0]).toBe(await asked[2]);
  // One connection from `attach` and one for the three callers together.
  expect(made).toHaveLength(2);

  workspaces.disconnect(id);
  // Now the caller who began the attempt gives up, which ends the attempt itself and leaves the
  // workspace disconnected, not in error.
  const given = workspaces.connection(id, first.signal);
  first.abort();
  await expect(given).rejects.toMatchObject({ name: "AbortError" });
  expect(workspaces.get(id)?.status).toBe("disconnected");
});

test("a lost connection is tried again for a while, and a host that is another one is refused", async () => {
  const workspaces = open();
  const { id } = await attach(workspaces);
  vi.useFakeTimers();
  // Two failures, then a success, then five failures for the time after the second loss.
  outcomes = [new Error("down"), new Error("down"), "server-1", ...Array(5).fill(new Error("gone"))];
  made[0]?.lose();
  // By now the attempts that have run both failed. The next one falls within the following 2100 ms
  // and succeeds.
  await vi.advanceTimersByTimeAsync(1600);
  expect(workspaces.get(id)).toMatchObject({ status: "error", error: "down" });
  await vi.advanceTimersByTimeAsync(2100);
  expect(workspaces.get(id)?.status).toBe("connected");
  // The field is gone, not merely undefined.
  expect(workspaces.get(id)).not.toHaveProperty("error");
  // The connection was too short to count as settled.
  made[1]?.lose();
  await vi.advanceTimersByTimeAsync(60_000);
  // Three of the five failures are left, so just two more attempts were made: the short connection
  // did not start the series afresh.
  expect([workspaces.get(id)?.error, outcomes.length]).toEqual(["gone", 3]);

  outcomes = ["server-2"];
  const again = workspaces.reconnect(id);
  // The rejection comes while time is advanced, before `expect` listens; without this handler it
  // would count as unhandled.
  again.catch(() => undefined);
  await vi.advanceTimersByTimeAsync(10);
  await expect(again).rejects.toThrow("The remote server identity changed.");
});

test("entries that can't be used stay in the file, and a damaged file is left alone", async () => {
  // Unusable because its root is not absolute.
  const damaged = { id: "short", target: ESTUFA, root: "relative" };
  writeFileSync(file, JSON.stringify([damaged]));
  const workspaces = open();
  expect(workspaces.list()).toEqual([]);
  await attach(workspaces);
  // The entry is missing from `list`, yet saving keeps it in front of the new one.
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual([
    damaged,
    expect.objectContaining({ root: "/srv/dados" }),
  ]);
  // Not valid JSON. Saving has to fail here, since writing would destroy whatever the file could
  // still be rescued from.
  writeFileSync(file, "[");
  await expect(workspaces.attach({ requestId: "x", target: ESTUFA, root: "/other" })).rejects.toThrow(
    "Could not save remote connections.",
  );
  expect(readFileSync(file, "utf8")).toBe("[");
});

test("requests about a remote folder are carried out there", async () => {
  const workspaces = open();
  const { id, cwd } = await attach(workspaces);
  const route = remoteRouting(workspaces);
  expect(await route("git/info", { cwd: "/home" })).toBeUndefined();
  // Its folder is remote, but the method is treated as local, so routing leaves it alone.
  expect(await route("agent/start", { cwd })).toBeUndefined();
  // `cwd` is replaced by the host's real path, while the relative `path` goes through as it is.
  expect(await route("git/fileAt", { cwd, path: "a.txt" })).toEqual({
    method: "git/fileAt",
    params: { cwd: "/srv/dados", path: "a.txt" },
  });
  // Undefined would have it carried out here.
  request.mockResolvedValueOnce(undefined);
  expect(await route("git/info", { cwd })).toEqual({});
  await expect(route("subagents/list", { cwd })).rejects.toThrow(
    "This action is not available for remote folders.",
  );
  // "/home" doesn't count as a remote folder, so a single workspace is found and the later
  // comparison of `dir` has to catch it.
  await expect(route("app/git/commit", { cwd, dir: "/home" })).rejects.toThrow("mixes local and remote");
  // A path below the remote folder is no valid remote folder itself.
  await expect(route("git/info", { cwd: `${cwd}/a` })).rejects.toThrow("Invalid remote path");
  await expect(route("git/info", { cwd, dir: `vorq-remote://${"0".repeat(32)}` })).rejects.toThrow(
    "multiple",
  );
  workspaces.disconnect(id);
  // The same method was refused as unavailable above; the missing connection now takes precedence.
  await expect(route("subagents/list", { cwd })).rejects.toThrow("Reconnect the remote folder");
});
