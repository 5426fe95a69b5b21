/*
 * Sends notifications over the session's bus and runs the matching callback when one is clicked.
 * The first call of `supported` or `show` connects, asks what the server can do and subscribes to
 * its signals; later calls share that result. The number that the server gives to a notification
 * links it to its callback until the server reports it closed.
 */
import * as dbus from "@jellybrick/dbus-next";
import type { Notification, Notifications } from "../contract.ts";
import type { Bus } from "./bus.ts";

const SERVICE = "org.freedesktop.Notifications";
const PATH = "/org/freedesktop/Notifications";

/** Shows notifications through the desktop's notification service. */
export class DesktopNotifications implements Notifications {
  readonly #bus: () => Promise<Bus | undefined>;
  readonly #name: string;
  readonly #icon: string;
  readonly #clicks = new Map<number, () => void>();
  #server: Promise<{ bus: Bus; markup: boolean } | undefined> | undefined;

  constructor(bus: () => Promise<Bus | undefined>, name: string, icon: string) {
    this.#bus = bus;
    this.#name = name;
    this.#icon = icon;
  }

  async supported(): Promise<boolean> {
    return (await this.#find()) !== undefined;
  }

  async show({ title, subtitle, body, sound }: Notification, clicked: () => void): Promise<void> {
    const server = await this.#find();
    if (!server) return;
    const text = [subtitle, body].filter(Boolean).join("\n");
    // Escapes the signs that markup would interpret: `<b>` is sent as `&#60;b&#62;`. A server
    // without markup would show such codes literally, so it gets the plain text.
    const shown = server.markup ? text.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`) : text;
    const hints = sound ? { "sound-name": new dbus.Variant("s", "message-new-instant") } : {};
    const values = [this.#name, 0, this.#icon, title, shown, ["default", ""], hints, -1];
    try {
      const [id] = await server.bus.call(SERVICE, PATH, `${SERVICE}.Notify`, "susssasa{sv}i", values);
      this.#clicks.set(id as number, clicked);
    } catch (error) {
      console.error("[shell] a notification could not be shown:", (error as Error).message);
    }
  }

  #find(): Promise<{ bus: Bus; markup: boolean } | undefined> {
    // Keeps the promise itself, so simultaneous calls subscribe only once. A failed connection is
    // kept too, as undefined, and not tried again.
    this.#server ??= this.#connect().catch(() => undefined);
    return this.#server;
  }

  async #connect(): Promise<{ bus: Bus; markup: boolean } | undefined> {
    const bus = await this.#bus();
    if (!bus) return undefined;
    const [abilities] = await bus.call(SERVICE, PATH, `${SERVICE}.GetCapabilities`);
    await bus.onSignal({ interface: SERVICE, member: "ActionInvoked" }, ([id]) =>
      this.#clicks.get(id as number)?.(),
    );
    await bus.onSignal({ interface: SERVICE, member: "NotificationClosed" }, ([id]) => {
      this.#clicks.delete(id as number);
    });
    return { bus, markup: (abilities as string[]).includes("body-markup") };
  }
}
