/*
 * Turns requests from pages into calls on the surface around them. Posted values are rebuilt field
 * by field before they are passed on, so the surface gets known kinds and no extra fields. An
 * intent or notice that doesn't fit is dropped without an error, and the page gets the same empty
 * answer as for one that was carried out.
 */
import { MENU_BAR_LIMIT, PALETTE_LIMIT } from "../../shared/activity-texts/activity-lines.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import type {
  MenuBarSnapshot,
  PaneActivity,
  PullRequestNotice,
} from "../../shared/protocol/shell-protocol.ts";
import { type ShellIntent, TABS, type Tab } from "../../shared/shortcuts/shell-intent.ts";
import { asArray, asRecord, asString, type JsonRecord } from "../../shared/text/json-values.ts";
import type { Page, Shell } from "../../shell/contract.ts";

const MAX_URL_CHARACTERS = 2048;

/** What pages can ask of the desktop around them. */
export interface ShellSurface {
  snapshot(limit?: number): MenuBarSnapshot;
  /**
   * Called with false as well as true; the limit is sent along in both cases.
   */
  watch(page: Page, on: boolean, limit: number): void;
  watchActivity(page: Page, on: boolean): void;
  activities(): Record<string, PaneActivity>;
  markAllSeen(): void;
  activateApp(): void;
  sendIntent(intent: ShellIntent): void;
  /**
   * Receives the complete list each time, not a change to it.
   */
  setVisibleSessions(sessionIds: string[]): void;
  notifyPullRequest(notice: PullRequestNotice): void;
}

export function shellRequests(surface: ShellSurface, shell: Pick<Shell, "windowOf">) {
  return {
    "app/shell/sessions": (params, asking) => {
      const limit = rowLimit(params.limit);
      // The asking page is looked up through its window. Without one it still gets a snapshot, but
      // it can't be registered as a watcher.
      const page = shell.windowOf(asking)?.page;
      // Only a boolean changes the subscription. A request without watch just reads and leaves an
      // existing one alone.
      if (page && typeof params.watch === "boolean") surface.watch(page, params.watch, limit);
      return { snapshot: surface.snapshot(limit) };
    },
    "app/shell/activity": ({ watch }, asking) => {
      const page = shell.windowOf(asking)?.page;
      // Registers before the activities are read, so the answer is taken with the watching already
      // on.
      if (page && typeof watch === "boolean") surface.watchActivity(page, watch);
      return { activities: surface.activities() };
    },
    "app/shell/seen": () => {
      surface.markAllSeen();
      return {};
    },
    "app/shell/activate": () => {
      surface.activateApp();
      return {};
    },
    "app/shell/intent": (params) => {
      const intent = readIntent(params.intent);
      if (intent) surface.sendIntent(intent);
      return {};
    },
    "app/shell/visible": (params) => {
      // Entries that aren't strings are dropped. Anything but an array counts as an empty list, so
      // no session is then reported visible.
      surface.setVisibleSessions((asArray(params.sessionIds) ?? []).filter((id) => typeof id === "string"));
      return {};
    },
    "app/github/notify": (params) => {
      const notice = readPullRequestNotice(params);
      if (notice) surface.notifyPullRequest(notice);
      return {};
    },
  } satisfies Requests;
}

/**
 * Gives a whole number from 1 to PALETTE_LIMIT. Missing, negative and NaN values get
 * MENU_BAR_LIMIT, and so does 0.5, which is truncated to 0; that is why the result is tested
 * again. Infinity ends at PALETTE_LIMIT.
 */
function rowLimit(value: unknown): number {
  const limit = typeof value === "number" && value > 0 ? Math.trunc(value) : 0;
  return limit > 0 ? Math.min(limit, PALETTE_LIMIT) : MENU_BAR_LIMIT;
}

/** The intents that a page may post, with the fields they have and no others. */
export function readIntent(value: unknown): ShellIntent | undefined {
  // A value that isn't a record has no kind and falls through to the default.
  const intent = asRecord(value);
  switch (intent?.kind) {
    case "tab":
      // The list is widened to unknown because includes would otherwise accept only a Tab; the
      // cast after it relies on this test.
      return (TABS as readonly unknown[]).includes(intent.tab)
        ? { kind: "tab", tab: intent.tab as Tab }
        : undefined;
    case "openSession": {
      const sessionId = asString(intent.sessionId);
      // An empty id is refused like a missing one.
      return sessionId ? { kind: "openSession", sessionId } : undefined;
    }
    case "openBrowser":
      return typeof intent.url === "string" && intent.url.length <= MAX_URL_CHARACTERS
        ? { kind: "openBrowser", url: intent.url }
        : undefined;
    case "paneCount":
      // NaN has to be excluded first, as it would pass through trunc, max and min unchanged.
      // Infinity is fine and becomes 4.
      return typeof intent.count === "number" && !Number.isNaN(intent.count)
        ? { kind: "paneCount", count: Math.min(4, Math.max(1, Math.trunc(intent.count))) }
        : undefined;
    case "cyclePane":
      // A missing forward means forward.
      return { kind: "cyclePane", forward: intent.forward !== false };
    case "palette":
    case "terminal":
    case "newSession":
    case "newConversation":
    case "closePane":
    case "chooseFolder":
      // Built anew from the kind alone, so whatever else was posted is left behind.
      return { kind: intent.kind };
    default:
      return undefined;
  }
}

/**
 * Builds a notice from the posted fields, or gives undefined if one that its kind needs is
 * missing. Session and repository are needed for all kinds, so they are checked before the switch.
 */
export function readPullRequestNotice(params: JsonRecord): PullRequestNotice | undefined {
  const sessionId = asString(params.sessionId);
  const repository = asString(params.repository);
  if (!sessionId || !repository) return undefined;
  // Maps everything unusable to 0, so the cases below can test for truth: a count of -2 or "3"
  // becomes 0 and refuses the notice. Fractions pass unchanged.
  const positive = (value: unknown) => (typeof value === "number" && value > 0 ? value : 0);
  const number = positive(params.number);
  const count = positive(params.count);
  const about = { sessionId, repository };
  switch (params.kind) {
    case "checks-failed":
      // The page sends count, but this kind of notice carries it as failed.
      return number && count ? { kind: params.kind, ...about, number, failed: count } : undefined;
    case "checks-passed":
      // No count is needed here, so one that was posted is ignored.
      return number ? { kind: params.kind, ...about, number } : undefined;
    case "review-comments":
      return number && count ? { kind: params.kind, ...about, number, count } : undefined;
    case "create-failed": {
      // Needs a text instead of a number; an empty one refuses the notice.
      const detail = asString(params.detail);
      return detail ? { kind: params.kind, ...about, detail } : undefined;
    }
    default:
      return undefined;
  }
}
