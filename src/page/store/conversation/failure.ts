import { effect } from "@preact/signals";
import { isSignedIn } from "../account/settings.ts";
import type { Session } from "../session/session.ts";
import { tellWhile } from "../window/tell-while.ts";
import type { Workbench } from "../workbench.ts";

/**
 * Shows why an action in a session has failed also to a person who looks at another one. Once a lost host is connected
 * again, or the person has signed in, the reason is gone.
 */
export function tellFailure(workbench: Workbench, session: Session, problem: string): void {
  const { go, hosts, panes, settings } = workbench;
  const isSeen = () => go.place.value.tab === "agent" && panes.sessions.value.includes(session);
  if (!isSeen()) tellWhile(workbench, problem, () => session.problem.value === problem && !isSeen());

  let missing: boolean[] = [];
  const stop = effect(() => {
    const before = missing;
    missing = [hosts.reach(session.folder.value) === undefined, !isSignedIn(settings.current.value)];
    if (missing.some((isMissing, index) => before[index] && !isMissing)) session.problem.value = null;
    if (session.problem.value !== problem) stop();
  });
}
