/*
 * Opens a link from a page through openAddress and, for a pull request with known details, records
 * that it was opened. The answer is { ok: false } if the address is refused or doesn't open.
 */
import { captureDesktopPullRequestOpened } from "../../host/analytics/desktop-analytics.ts";
import { type AnalyticsSink, boundSink } from "../../host/analytics/events.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { type JsonRecord, str } from "../../shared/text/json-values.ts";

interface LinkServices {
  analytics: AnalyticsSink;
  openAddress(url: string): Promise<boolean>;
}

export function linkRequests({ analytics, openAddress }: LinkServices) {
  return {
    /** Only secure addresses leave the application, whatever the page says of them. */
    "app/links/open": async (params: JsonRecord) => {
      // Checked with canParse first, because the URL constructor throws on a malformed address.
      const url = URL.canParse(str(params.url)) ? new URL(str(params.url)) : undefined;
      if (url?.protocol !== "https:") return { ok: false };
      const { pullRequestTarget: target, execution } = params;
      // Bound before the wait for openAddress, so the event uses the sink as it was when the
      // request came.
      const sink = boundSink(analytics);
      if (!(await openAddress(url.href))) return { ok: false };
      // Unknown values only skip the event; the link has been opened by then.
      const isKnownTarget = target === "existing" || target === "create_form";
      if (isKnownTarget && (execution === "local" || execution === "cloud")) {
        captureDesktopPullRequestOpened(sink, execution, target);
      }
      return { ok: true };
    },
  } satisfies Requests;
}
