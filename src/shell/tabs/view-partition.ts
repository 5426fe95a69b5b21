import type { Protocol } from "devtools-protocol";
import type { Cookie, Partition } from "../contract.ts";
import type { Session } from "../engine/connection.ts";
import type { Frame } from "../frame/frame.ts";
import type { Window } from "../windows/shell-window.ts";

const SAME_SITE: Record<Cookie["sameSite"], Protocol.Network.CookieSameSite | undefined> = {
  no_restriction: "None",
  lax: "Lax",
  strict: "Strict",
  unspecified: undefined,
};

/** The cookies and storage that tabs share. They can only be reached through a view that uses them. */
export class ViewPartition implements Partition {
  readonly name: string;
  readonly #windows: Iterable<Window>;
  /** A view created while no tab uses the partition; simultaneous requests share it. */
  #own: ReturnType<Frame["addView"]> | undefined;
  #users = 0;

  constructor(name: string, windows: Iterable<Window>) {
    this.name = name;
    this.#windows = windows;
  }

  setCookie({
    url,
    name,
    value,
    domain,
    path,
    secure,
    httpOnly,
    sameSite,
    expirationDate,
  }: Cookie): Promise<void> {
    const site = SAME_SITE[sameSite];
    const cookie: Protocol.Network.CookieParam = {
      ...{ url, name, value, path, secure, httpOnly },
      ...(domain !== undefined && { domain }),
      ...(site && { sameSite: site }),
      ...(expirationDate !== undefined && { expires: expirationDate }),
    };
    return this.#with(async (session) => {
      await session.send("Network.setCookies", { cookies: [cookie] });
    });
  }

  /** The browser writes cookies by itself, within seconds and when it closes, and can't be told to do it earlier. */
  async flush(): Promise<void> {}

  clear(): Promise<void> {
    return this.#with(async (session) => {
      await Promise.all([
        session.send("Storage.clearDataForOrigin", { origin: "*", storageTypes: "all" }),
        session.send("Network.clearBrowserCache"),
      ]);
    });
  }

  async #with(use: (session: Session) => Promise<void>): Promise<void> {
    for (const window of this.#windows) {
      for (const tab of window.tabs) {
        if (tab.partition === this.name && tab.page.view) return use(tab.page.view.session);
      }
    }
    const frame = [...this.#windows].find((window) => window.frame)?.frame;
    if (!frame) throw new Error("No window is open.");
    this.#own ??= frame.addView(this.name);
    this.#users++;
    const own = this.#own;
    try {
      await use((await own).session);
    } finally {
      this.#users--;
      if (this.#users === 0) {
        this.#own = undefined;
        own.then(
          ({ id }) => frame.tell("removeView", id),
          () => {},
        );
      }
    }
  }
}
