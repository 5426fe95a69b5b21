import * as dbus from "@jellybrick/dbus-next";
import { within } from "../waiting.ts";

export type BusKind = "session" | "system";

interface Match {
  interface: string;
  member: string;
  path?: string;
}

const CALL_LIMIT = 5000;

/** A connection to one of the desktop's message buses. */
export class Bus {
  readonly messages: dbus.MessageBus;

  private constructor(messages: dbus.MessageBus) {
    this.messages = messages;
  }

  /** Returns undefined if the desktop has no such bus. */
  static async connect(kind: BusKind, environment: NodeJS.ProcessEnv): Promise<Bus | undefined> {
    const busAddress =
      kind === "session"
        ? environment.DBUS_SESSION_BUS_ADDRESS
        : environment.DBUS_SYSTEM_BUS_ADDRESS || "unix:path=/var/run/dbus/system_bus_socket";
    if (!busAddress) return undefined;
    try {
      const messages = dbus.sessionBus({ busAddress });
      const connected = new Promise<void>((resolve, reject) => {
        messages.on("connect", resolve);
        // This listener stays, so that a bus that disappears later doesn't end the process.
        (messages as NodeJS.EventEmitter).on("error", reject);
      });
      await within(connected, CALL_LIMIT, "Reaching the desktop");
      return new Bus(messages);
    } catch {
      return undefined;
    }
  }

  async call(
    service: string,
    path: string,
    member: string,
    signature = "",
    body: unknown[] = [],
  ): Promise<unknown[]> {
    const place = member.lastIndexOf(".");
    const message = new dbus.Message({
      destination: service,
      path,
      interface: member.slice(0, place),
      member: member.slice(place + 1),
      signature,
      body,
    });
    const answer: dbus.Message | null = await within(this.messages.call(message), CALL_LIMIT, member);
    return answer?.body ?? [];
  }

  async onSignal(match: Match, listener: (body: unknown[]) => void): Promise<void> {
    this.messages.on("message", (message) => {
      if (message.type !== dbus.MessageType.SIGNAL || message.member !== match.member) return;
      if (message.interface !== match.interface || (match.path && message.path !== match.path)) return;
      // An answer that came before the signal is awaited somewhere, and must be taken up first.
      setImmediate(listener, message.body);
    });
    const rule = Object.entries({ type: "signal", ...match }).map(([key, value]) => `${key}='${value}'`);
    await this.call(DESKTOP_BUS, "/org/freedesktop/DBus", "org.freedesktop.DBus.AddMatch", "s", [
      rule.join(","),
    ]);
  }

  signal(path: string, member: string, signature: string, body: unknown[]): void {
    const place = member.lastIndexOf(".");
    const message = dbus.Message.newSignal(
      path,
      member.slice(0, place),
      member.slice(place + 1),
      signature,
      body,
    );
    this.messages.send(message);
  }

  close(): void {
    this.messages.disconnect();
  }
}

export const DESKTOP_BUS = "org.freedesktop.DBus";

/** The library defines these members on the prototype, but then hides them with fields of the object. */
export function restoreMembers(exported: InstanceType<typeof dbus.interface.Interface>): void {
  delete exported.$properties;
  delete exported.$methods;
  delete exported.$signals;
}
