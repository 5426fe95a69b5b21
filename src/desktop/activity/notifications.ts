/*
 * Turns events of agent runs and pull requests into system notifications. `prepare` starts one
 * support check, and each post is chained to its promise, so nothing is shown before the check has
 * succeeded. `show` then asks `isWanted` with the settings and window focus of that moment, picks
 * the title, and lays out the text for the platform. Pull request notices take the same path after
 * `bodyOf` has written their text.
 */
import { ActivityCopy } from "../../shared/activity-texts/activity-copy.ts";
import type { PullRequestNotice } from "../../shared/protocol/shell-protocol.ts";
import type { DesktopPreferences } from "../../shared/settings/settings.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import type { Notifications } from "../../shell/contract.ts";
import type { AgentNotifier, NoticeKind } from "./activity-center.ts";

type Kind = NoticeKind | PullRequestNotice["kind"];
type Preferences = Pick<
  DesktopPreferences,
  "turnNotifications" | "permissionNotifications" | "questionNotifications"
>;

interface NotifierOptions {
  notifications: Notifications;
  isAppActive(): boolean;
  /** Called for each notification. */
  preferences(): Preferences;
  activate(sessionId: string): void;
  platform?: NodeJS.Platform;
}

interface SystemNotifier extends AgentNotifier {
  notifyPullRequest(notice: PullRequestNotice): void;
}

/** Shows the system's notifications about what agents have done or need, as the settings allow. */
export function systemNotifier({
  notifications,
  isAppActive,
  preferences,
  activate,
  platform = process.platform,
}: NotifierOptions): SystemNotifier {
  // Undefined until `prepare` is called. From then on all posts share this one promise.
  let supported: Promise<boolean> | undefined;
  const prepare = () => {
    // A check that fails counts as "not supported". The result is kept, so later calls don't ask
    // again and posts stay without effect.
    supported ??= notifications.supported().catch(() => false);
  };
  const show = (kind: Kind, sessionId: string, subtitle: string, body: string) => {
    // What has no session is shown nowhere in the window either.
    if (!isWanted(kind, preferences(), isAppActive() && sessionId !== "")) return;
    const title = TITLES[kind]();
    // Only macOS gets the subtitle as a field of its own. Elsewhere it leads the body, and empty
    // parts are left out so that no dash dangles: "Fix login" and "2 min" give "Fix login — 2
    // min", while "Fix login" and "" give "Fix login".
    const notification =
      platform === "darwin"
        ? { title, subtitle, body, sound: true }
        : { title, body: [subtitle, body].filter(Boolean).join(" — ") };
    notifications.show(notification, () => activate(sessionId));
  };
  const post = (...notice: Parameters<typeof show>) => {
    // Without a preceding `prepare` the whole chain is skipped and the notice is lost, not queued.
    // The `catch` also covers errors thrown in `show`, which would otherwise become unhandled
    // rejections, as no caller waits for this promise.
    void supported
      ?.then((isSupported) => isSupported && show(...notice))
      .catch((error) => console.error("[desktop] a notice could not be shown:", errorMessage(error)));
  };
  return {
    prepare,
    post,
    notifyPullRequest(notice) {
      // Makes sure the support check has begun, since `post` alone would drop the notice if
      // nothing had called `prepare` yet.
      prepare();
      post(notice.kind, notice.sessionId, notice.repository, bodyOf(notice));
    },
  };
}

/**
 * `isAppActive` is already false here for a notice without a session, whatever the focus of the
 * window.
 */
function isWanted(kind: Kind, preferences: Preferences, isAppActive: boolean): boolean {
  switch (kind) {
    case "finished":
    case "failed":
      if (preferences.turnNotifications === "always") return true;
      return preferences.turnNotifications === "unfocused" && !isAppActive;
    case "question":
      return preferences.questionNotifications && !isAppActive;
    case "permission":
      return preferences.permissionNotifications && !isAppActive;
    // Pull request notices have no setting among these preferences, so the focus alone decides.
    default:
      return !isAppActive;
  }
}

/**
 * Functions, so that each title is looked up when its notice is shown, in the language of that
 * moment. The `Record` type makes the compiler demand a title for each new kind.
 */
const TITLES: Record<Kind, () => string> = {
  finished: ActivityCopy.notificationFinished,
  failed: ActivityCopy.runFailed,
  question: ActivityCopy.notificationQuestion,
  permission: ActivityCopy.notificationPermission,
  "checks-failed": ActivityCopy.checksFailed,
  "checks-passed": ActivityCopy.checksPassed,
  "review-comments": ActivityCopy.reviewCommentsArrived,
  "create-failed": ActivityCopy.createPullRequestFailed,
};

function bodyOf(notice: PullRequestNotice): string {
  const { repository } = notice;
  switch (notice.kind) {
    case "checks-failed":
      return ActivityCopy.checksFailedBody(repository, notice.number, notice.failed);
    case "checks-passed":
      return ActivityCopy.checksPassedBody(repository, notice.number);
    case "review-comments":
      return ActivityCopy.reviewCommentsBody(repository, notice.number, notice.count);
    case "create-failed":
      return notice.detail;
  }
}
