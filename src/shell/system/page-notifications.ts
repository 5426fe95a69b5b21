/*
 * Passes a notification to the frame that is current at that moment, or to the given substitute
 * when there is none. A running number links a click that the frame reports to the right callback.
 */
import type { Notification, Notifications } from "../contract.ts";
import type { Frame } from "../frame/frame.ts";

/** Shows notifications through a browser window, on systems where the browser can reach the notification centre. */
export class PageNotifications implements Notifications {
  readonly #frame: () => Frame | undefined;
  readonly #showWithout: Notifications["show"];
  #last = 0;

  constructor(frame: () => Frame | undefined, showWithout: Notifications["show"]) {
    this.#frame = frame;
    this.#showWithout = showWithout;
  }

  async supported(): Promise<boolean> {
    return true;
  }

  show(notification: Notification, clicked: () => void): void {
    const frame = this.#frame();
    if (!frame) {
      this.#showWithout(notification, clicked);
      return;
    }
    const { title, subtitle, body } = notification;
    const id = ++this.#last;
    // Listens before telling the frame, and ignores clicks that carry another notification's
    // number.
    frame.on("notification", (shown) => shown === id && clicked());
    frame.tell("notify", id, title, [subtitle, body].filter(Boolean).join("\n"));
  }
}
