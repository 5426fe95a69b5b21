import type { HarnessId } from "./harness-ids.ts";
import type { SessionRunner } from "./session-runner.ts";

/** Takes the place of a runner that this program does not have: its sessions are refused, not run by another one. */
export function refusingRunner(id: HarnessId): SessionRunner {
  const refusal = () => new Error(`This build cannot drive '${id}' sessions.`);
  const refuse = () => Promise.reject(refusal());
  return {
    start: refuse,
    branch: refuse,
    steer: refuse,
    cancel: refuse,
    close: refuse,
    replyQuestion: refuse,
    rejectQuestion: refuse,
    replyPermission: refuse,
    rejectPermission: refuse,
    timeline: refuse,
    setModel: () => {
      throw refusal();
    },
    activeSessions: () => new Set(),
    dispose: () => {},
  };
}
