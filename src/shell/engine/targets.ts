/*
 * Keeps a table of the browser's targets up to date from the events of one session, so that
 * lookups are answered from memory. A search that the table can't answer waits for later events,
 * and whoever asks about the end of a target that isn't in the table is told at once.
 */
import type { Protocol } from "devtools-protocol";
import { within } from "../waiting.ts";
import type { Session } from "./connection.ts";

type TargetInfo = Protocol.Target.TargetInfo;

/** Follows which windows, views and frames the browser has. */
export class Targets {
  readonly #known = new Map<string, TargetInfo>();
  readonly #waiting = new Set<(target: TargetInfo) => void>();
  readonly #gone = new Map<string, () => void>();

  constructor(browser: Session) {
    const seen = ({ targetInfo }: { targetInfo: TargetInfo }) => {
      this.#known.set(targetInfo.targetId, targetInfo);
      for (const check of [...this.#waiting]) check(targetInfo);
    };
    browser.on("Target.targetCreated", seen);
    // A change counts like a creation, so a search can also end with an old target that passes the
    // test only now.
    browser.on("Target.targetInfoChanged", seen);
    browser.on("Target.targetDestroyed", ({ targetId }) => {
      this.#known.delete(targetId);
      const tell = this.#gone.get(targetId);
      this.#gone.delete(targetId);
      tell?.();
    });
  }

  all(): TargetInfo[] {
    return [...this.#known.values()];
  }

  /** The first target that passes the test, now or later. */
  find(test: (target: TargetInfo) => boolean, limit: number, what: string): Promise<TargetInfo> {
    const known = this.all().find(test);
    if (known) return Promise.resolve(known);
    let check = (_: TargetInfo) => {};
    const found = new Promise<TargetInfo>((resolve) => {
      check = (target) => test(target) && resolve(target);
      this.#waiting.add(check);
    });
    // However the wait ends, the check leaves the set, so later events no longer run it.
    return within(found, limit, what).finally(() => this.#waiting.delete(check));
  }

  onGone(targetId: string, listener: () => void): void {
    if (this.#known.has(targetId)) this.#gone.set(targetId, listener);
    else listener();
  }
}
