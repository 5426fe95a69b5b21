/*
 * Checks which links reach openAddress, what the page is told and when an event is recorded, with
 * stubs for both services.
 */
import { expect, test, vi } from "vitest";
import { NOOP_ANALYTICS } from "../../host/analytics/events.ts";
import { linkRequests } from "./links.ts";

const pullRequest = { url: "https://example.org/pull/7", pullRequestTarget: "existing", execution: "local" };

// Columns: the parameters, what openAddress resolves to, the expected answer and the expected
// number of events. In the last row the link opens, but its unknown execution keeps it from being
// recorded.
test.each([
  [{ url: "http://example.org/" }, true, { ok: false }, 0],
  [{ url: "file:///etc/passwd" }, true, { ok: false }, 0],
  [pullRequest, false, { ok: false }, 0],
  [pullRequest, true, { ok: true }, 1],
  [{ ...pullRequest, execution: "elsewhere" }, true, { ok: true }, 0],
])("the link %j, opened %j", async (params, opened, answer, recorded) => {
  const capture = vi.fn();
  const openAddress = vi.fn(async () => opened);
  const requests = linkRequests({ analytics: { ...NOOP_ANALYTICS, capture }, openAddress });
  expect(await requests["app/links/open"](params)).toEqual(answer);
  expect(openAddress).toHaveBeenCalledTimes(params.url.startsWith("https:") ? 1 : 0);
  expect(capture).toHaveBeenCalledTimes(recorded);
});
