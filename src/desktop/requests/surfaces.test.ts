/*
 * Feeds posted values to the readers of intents and notices, then checks row limits and watching
 * on a fake shell. Undefined as the expected result means that the value is refused as a whole.
 */
import { expect, test, vi } from "vitest";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import { readIntent, readPullRequestNotice, type ShellSurface, shellRequests } from "./surfaces.ts";

// Pairs of what is posted and what comes out. Extra fields vanish, pane counts are clamped to 1 to
// 4 (7.9 gives 4, 0 gives 1), and a forward of 0 counts as true, because only false means
// backward.
test.each<[object, unknown]>([
  [
    { kind: "tab", tab: "agent", more: 1 },
    { kind: "tab", tab: "agent" },
  ],
  [{ kind: "tab", tab: "else" }, undefined],
  [{ kind: "openSession", sessionId: "" }, undefined],
  [{ kind: "openBrowser", url: "a".repeat(2049) }, undefined],
  [
    { kind: "paneCount", count: 7.9 },
    { kind: "paneCount", count: 4 },
  ],
  [
    { kind: "paneCount", count: 0 },
    { kind: "paneCount", count: 1 },
  ],
  [
    { kind: "cyclePane", forward: 0 },
    { kind: "cyclePane", forward: true },
  ],
  [{ kind: "palette", run: "x" }, { kind: "palette" }],
  [{ kind: "signOut" }, undefined],
])("a page posts %j", (posted, intent) => expect(readIntent(posted)).toEqual(intent));

/**
 * The fields that each kind of notice needs; rows override them to break one.
 */
const about = { sessionId: "s", repository: "shop" };

// The posted count comes out as failed for failed checks, and a count of 0 refuses the notice.
test.each<[JsonRecord, unknown]>([
  [
    { ...about, kind: "checks-failed", number: 7, count: 2, more: 1 },
    { ...about, kind: "checks-failed", number: 7, failed: 2 },
  ],
  [{ ...about, kind: "checks-failed", number: 7, count: 0 }, undefined],
  [{ ...about, kind: "checks-passed", number: 7, repository: "" }, undefined],
  [
    { ...about, kind: "create-failed", detail: "denied" },
    { ...about, kind: "create-failed", detail: "denied" },
  ],
])("a page reports %j", (reported, notice) => expect(readPullRequestNotice(reported)).toEqual(notice));

test("rows are asked for within limits, and watched only by who says so", () => {
  const watch = vi.fn();
  // The snapshot simply returns the limit it was given, so the answers reveal it.
  const surface = { watch, snapshot: (limit?: number) => limit } as unknown as ShellSurface;
  const shell = createFakeShell();
  // The page has to belong to a window of this shell, or its wish to watch would be ignored.
  const { page } = shell.openWindow({ url: "", bridge: "", bounds: { width: 1, height: 1 } });
  const rows = (params: JsonRecord) => shellRequests(surface, shell)["app/shell/sessions"](params, page);
  // 50 is cut to 12, 2.9 to 2, while -1 and undefined fall back to 6.
  expect([50, -1, undefined, 2.9].map((limit) => rows({ limit }))).toEqual(
    [12, 6, 6, 2].map((snapshot) => ({ snapshot })),
  );
  // None of those requests had a watch field, so asking for rows alone subscribes nobody.
  expect(watch).not.toHaveBeenCalled();
  // An explicit false must reach the surface as well, since it ends the watching.
  rows({ watch: false, limit: 3 });
  expect(watch).toHaveBeenCalledWith(page, false, 3);
});
