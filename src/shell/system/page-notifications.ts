import type { Notification, Notifications } from "../contract.ts";
import type { Frame } from "../frame/frame.ts";

/** Through a window of the browser, on systems where the browser speaks to the notification centre. */
export class PageNotifications implements Notifications {
  readonly #frame: () => Frame | undefined;
  #last = 0;

  constructor(frame: () => Frame | undefined) {
    this.#frame = frame;
  }

  async supported(): Promise<boolean> {
    return true;
  }

  show({ title, subtitle, body }: Notification, clicked: () => void): void {
    const frame = this.#frame();
    if (!frame) return;
    const id = ++this.#last;
    frame.on("notification", (shown) => shown === id && clicked());
    frame.tell("notify", id, title, [subtitle, body].filter(Boolean).join("\n"));
  }
}
