/*
 * Puts `Updater` through checks, installations, failures and shutdown, with simple functions in
 * place of the real work. `start` supplies steps that succeed, and a test overrides those it is
 * about. Changes are kept as short texts in `told` and clean-ups by name in `cleaned`, so their
 * order can be compared as plain lists. Timers and `Date.now()` are faked together, so hours pass
 * at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { UpdateState } from "../../shared/protocol/updates.ts";
import { UpdateLocationError } from "./install-location.ts";
import type { AvailableRelease } from "./release/release-manifest.ts";
import { Updater, type UpdateWork } from "./updater.ts";

const release = (version: string): AvailableRelease => ({
  ...{ version, asset: { name: "x", url: "https://x.example", size: 1, sha256: "" } },
});

beforeEach(() => {
  vi.useFakeTimers();
  // Keeps reported failures out of the output and lets the last test prove that there were none.
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function start(work: Partial<UpdateWork> = {}) {
  const told: string[] = [];
  const cleaned: string[] = [];
  const cleanUp = (name: string) => async () => void cleaned.push(name);
  const check = vi.fn(async (): Promise<AvailableRelease | null> => release("2.0.0"));
  const quit = vi.fn();
  const options = {
    ...{ check, quit },
    download: async () => ({ path: "/x", folder: "/", cleanUp: cleanUp("download") }),
    prepare: async () => ({ launch: async () => {}, cleanUp: cleanUp("update") }),
    idle: async () => {},
    mayQuit: async () => true,
    // Leaves out the null parts but keeps zero, so the start of a download reads "2 downloading
    // 0".
    onChange: ({ revision, status, progress, error }: UpdateState) =>
      told.push([revision, status, progress, error].filter((part) => part !== null).join(" ")),
    ...work,
  };
  return { updater: new Updater(options), told, cleaned, check, quit };
}

test("a release is fetched, laid ready and handed over before the application ends", async () => {
  const { updater, told, cleaned, quit } = start({
    async download(_, onProgress) {
      // 5 is told, 3 would go back, 7.9 is cut to 7, NaN fails the comparison and the last 7 is no
      // advance. That leaves two changes, revisions 3 and 4.
      for (const percent of [5, 3, 7.9, Number.NaN, 7]) onProgress(percent);
      return { path: "/x", folder: "/", cleanUp: async () => {} };
    },
  });
  expect(updater.install()).toMatchObject({ revision: 0, status: "idle" });
  await updater.check();
  // The same version again is no news, so it adds no revision.
  await updater.check();
  expect(updater.install()).toMatchObject({ status: "downloading", version: "2.0.0", progress: 0 });
  expect(updater.install()).toMatchObject({ revision: 2 });
  await vi.waitFor(() => expect(quit).toHaveBeenCalledTimes(1));
  expect(told).toEqual([
    "1 available",
    "2 downloading 0",
    "3 downloading 5",
    "4 downloading 7",
    "5 installing 100",
  ]);
  // After a launch `#install` returns ahead of its clean-up calls, so the prepared update stays.
  expect(cleaned).toEqual([]);
});

test("whoever keeps the text that quitting would lose can install the release later", async () => {
  const mayQuit = vi.fn(async () => true).mockResolvedValueOnce(false);
  const { updater, told, cleaned, quit } = start({ mayQuit });
  await updater.check();
  updater.install();
  await vi.waitFor(() => expect(cleaned).toEqual(["update", "download"]));
  expect([told.at(-1), quit.mock.calls]).toEqual(["4 available", []]);
  // `#installing` is reset only after both clean-ups have settled. Without this turn `install()`
  // could still find it set and do nothing.
  await vi.advanceTimersByTimeAsync(0);
  updater.install();
  await vi.waitFor(() => expect(quit).toHaveBeenCalledTimes(1));
});

test("it waits with the window open until nothing keeps the application from ending", async () => {
  const steps: string[] = [];
  let finish = () => {};
  const idle = new Promise<void>((done) => {
    finish = done;
  });
  const { updater, quit } = start({
    idle: () => idle,
    prepare: async () => ({ launch: async () => void steps.push("launched"), cleanUp: async () => {} }),
  });
  await updater.check();
  updater.install();
  // Five minutes is longer than the two that the installer waits for the application to end, so a
  // launch before `idle` settles would come too early.
  await vi.advanceTimersByTimeAsync(300_000);
  expect([steps, quit.mock.calls]).toEqual([[], []]);
  finish();
  await vi.waitFor(() => expect(quit).toHaveBeenCalledTimes(1));
  expect(steps).toEqual(["launched"]);
});

// The last column lists the clean-ups expected. A step that failed returned nothing to clean up,
// so a failed download leaves the list empty. In the last row the update's own clean-up runs but
// isn't recorded.
test.each([
  ["download", { download: () => Promise.reject(new Error("offline")) }, []],
  ["location", { download: () => Promise.reject(new UpdateLocationError("no")) }, []],
  ["install", { prepare: () => Promise.reject(new Error("full disk")) }, ["download"]],
  [
    "install",
    { prepare: async () => ({ launch: () => Promise.reject(new Error("no")), cleanUp: async () => {} }) },
    ["download"],
  ],
])("a failure is told by its kind (%s), leaves nothing and can be tried again", async (kind, work, left) => {
  const { updater, told, cleaned, quit, check } = start(work);
  await updater.check();
  updater.install();
  await vi.waitFor(() => expect(told.at(-1)).toContain(`error ${kind}`));
  await vi.waitFor(() => expect(cleaned).toEqual(left));
  expect(quit).not.toHaveBeenCalled();
  // Finding the same version again must not wipe the error. The null answer further down does,
  // because it differs from the version remembered.
  await updater.check();
  expect(updater.state.status).toBe("error");
  expect(updater.install().status).toBe("downloading");
  await vi.waitFor(() => expect(updater.state.status).toBe("error"));
  check.mockResolvedValue(null);
  await updater.check();
  expect(updater.state).toMatchObject({ status: "idle", version: null });
});

test("it looks every hour, and when the person comes back after a while", async () => {
  const { updater, check } = start();
  updater.start();
  // The check has just noted its time, so this call is too early, as is the one after 14 minutes.
  // At 15 minutes the first call checks and the second finds the time renewed. At 60 the hourly
  // timer brings the third check.
  updater.activated();
  await vi.advanceTimersByTimeAsync(14 * 60_000);
  updater.activated();
  expect(check).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(60_000);
  updater.activated();
  updater.activated();
  expect(check).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(45 * 60_000);
  expect(check).toHaveBeenCalledTimes(3);
  updater.dispose();
  await vi.advanceTimersByTimeAsync(2 * 3_600_000);
  expect(check).toHaveBeenCalledTimes(3);
});

test.each<[string, Partial<UpdateWork>, string]>([
  [
    "a download",
    {
      download: (_release, _onProgress, signal) =>
        new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason))),
    },
    "2 downloading 0",
  ],
  [
    "the question about unsaved text",
    { mayQuit: () => new Promise((answer) => setTimeout(() => answer(true), 15)) },
    "3 installing 100",
  ],
])("an application that ends during %s hears no more of it", async (_, work, last) => {
  const { updater, told, quit } = start(work);
  await updater.check();
  updater.install();
  // Shutdown comes at 10 ms and the answer to the question at 15 ms, so the yes arrives too late
  // and must not lead to `quit`.
  await vi.advanceTimersByTimeAsync(10);
  updater.dispose();
  await vi.advanceTimersByTimeAsync(10);
  expect(told.at(-1)).toBe(last);
  expect(quit).not.toHaveBeenCalled();
  expect(console.error).not.toHaveBeenCalled();
});
