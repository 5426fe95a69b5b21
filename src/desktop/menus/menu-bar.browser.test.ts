/*
 * Tries the notifications and the tray icon of a running workbench over a real message bus. The
 * test starts a bus daemon and plays the notification service and the tray's watcher on it, so it
 * sees what the workbench sends and can answer as a desktop would. The tests share one workbench
 * and depend on their order: the panel lists the session that the first test began.
 */
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import * as dbus from "@jellybrick/dbus-next";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { Bus } from "../../shell/system/bus.ts";
import { driveWorkbench } from "../../shell/testing.ts";
import { RunningWorkbench } from "../testing/running-workbench.ts";

const NOTIFICATIONS = "org.freedesktop.Notifications";

let daemon: ChildProcess;
let desktop: Bus;
let workbench: RunningWorkbench;
/** The title and text of each notification. */
const notices: string[][] = [];

/**
 * When the program is missing, spawnSync doesn't throw but gives a null status, and the tests are
 * skipped.
 */
const hasBus = spawnSync("dbus-daemon", ["--version"]).status === 0;
if (!hasBus) console.log("Notices and the tray are not tried: there is no dbus-daemon.");

describe.skipIf(!hasBus)("beside other applications", () => {
  /** A message bus with a notification service, used by this test alone. */
  beforeAll(async () => {
    // The daemon prints its address to stdout, the one stream that is piped. Staying in the
    // foreground keeps it a child that kill can end.
    daemon = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], {
      stdio: ["ignore", "pipe", "ignore"],
    });
    const [address] = await once(daemon.stdout ?? daemon, "data");
    const environment = { DBUS_SESSION_BUS_ADDRESS: String(address).trim() };
    const bus = await Bus.connect("session", environment);
    if (!bus) throw new Error("The bus can't be reached.");
    desktop = bus;
    // Each answer is a D-Bus signature followed by the values of the body. The first Notify gets
    // id 1, because the count is taken before the notice is stored.
    desktop.messages.addMethodHandler((message: dbus.Message) => {
      const answer = {
        GetCapabilities: ["as", ["actions"]],
        Notify: ["u", notices.length + 1],
        RegisterStatusNotifierItem: [""],
      }[message.member];
      // Other messages are reported as not handled.
      if (!answer) return false;
      // Notify carries the application's name, the id to replace, the icon, the title and the
      // text, in that order; positions 3 and 4 are kept.
      if (message.member === "Notify") notices.push((message.body as string[]).slice(3, 5));
      const [signature, ...body] = answer;
      desktop.messages.send(dbus.Message.newMethodReturn(message, String(signature), body));
      return true;
    });
    // Both names are claimed before the workbench starts, so that it finds the services in place.
    await desktop.messages.requestName(NOTIFICATIONS);
    await desktop.messages.requestName("org.kde.StatusNotifierWatcher");
    workbench = await RunningWorkbench.start({ environment });
  });
  afterAll(async () => {
    // A setup that failed halfway leaves some of these undefined.
    await workbench?.close();
    desktop?.close();
    daemon?.kill();
  });

  test("the system tells of a session that has ended, and leads to it", async () => {
    const { page } = workbench;
    await page.evaluate(`vorq.app("app/settings/save", { patch: { turnNotifications: "always" } })`);
    await workbench.begin("liste os arquivos");
    await workbench.read(/arquivos?: /);
    await expect
      .poll(() => notices)
      .toEqual([["Sessão concluída", expect.stringMatching(/^liste os arquivos/)]]);
    // Leaves the session first, so that the last read shows that the notification led back to it.
    await page.keyboard.press("Control+n");
    await page.getByRole("radio", { name: /loja/, checked: true }).waitFor();
    // 1 is the id that the first Notify was given, and "default" stands for a click on the
    // notification itself.
    desktop.signal("/org/freedesktop/Notifications", `${NOTIFICATIONS}.ActionInvoked`, "us", [1, "default"]);
    await workbench.read(/arquivos?: /);
  });

  const findIcon = async () => {
    const [names] = await desktop.call("org.freedesktop.DBus", "/", "org.freedesktop.DBus.ListNames");
    // The prefix finds the item's name whatever follows it, and passes over the watcher's name.
    return (names as string[]).find((name) => name.startsWith("org.kde.StatusNotifierItem"));
  };

  test("the icon in the system's bar opens a panel with the sessions", async () => {
    const icon = (await findIcon()) ?? "";
    await desktop.call(icon, "/StatusNotifierItem", "org.kde.StatusNotifierItem.Activate", "ii", [900, 5]);
    // The panel is a page of its own, driven beside the main window through the same user folder.
    const panel = await driveWorkbench(join(workbench.store, "../user"), "#menubar");
    await panel.page.getByRole("heading", { name: "Sessões" }).waitFor();
    await panel.page.getByRole("button", { name: /^liste os arquivos/ }).waitFor();
    // The first session is the first element that gets the focus.
    for (const key of ["Tab", "Enter"]) await panel.page.keyboard.press(key);
    await panel.close();
    await workbench.read(/arquivos?: /);
  });

  test("without a window the application stays for its tasks alone, and the icon leads back to one", async () => {
    // Restarted without the panel, so that there is only one window.
    await workbench.end();
    await workbench.open();
    // The waiting task is what keeps the application running once its window is closed.
    await workbench.begin("agende `leia preco.txt` para daqui a 90 minutos");
    await workbench.read("Volto a isto em 90 min");
    const closeWindow = async () => {
      const { page } = workbench;
      // The page may be gone before the key is released.
      await page.keyboard.press("Control+w").catch(() => undefined);
      await expect.poll(() => page.isClosed()).toBe(true);
    };
    await closeWindow();
    // The arguments of a dbusmenu Event: the item's id, the kind of event, its data and a
    // timestamp.
    const opened = [3, "clicked", new dbus.Variant("s", ""), 0];
    const menu = "/StatusNotifierItem/Menu";
    await desktop.call((await findIcon()) ?? "", menu, "com.canonical.dbusmenu.Event", "isvu", opened);
    // The old page is closed, so the new window has to be taken hold of before workbench.page is
    // used again.
    await workbench.drive();
    // With its tasks deleted, the application has no more reason to stay, and closing the window
    // ends it.
    await workbench.page.evaluate(`vorq.app("app/schedules/list").then(({ tasks }) =>
      Promise.all(tasks.map(({ id, revision }) => vorq.app("app/schedules/delete", { id, revision }))))`);
    await closeWindow();
    await workbench.ended();
  });
});
