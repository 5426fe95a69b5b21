/*
 * Tests how the shell works with the system around it, mostly against real processes. Small
 * scripts in temporary folders take the place of system programs, and PATH points to such a folder
 * so that they are found by name. The tests of the desktop's services need a private bus daemon,
 * started while the tests are collected, and are skipped without one. There, one connection acts
 * as the application and a second one as the desktop. These tests share the recorded calls and the
 * names already taken on the bus, so their order matters.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import * as dbus from "@jellybrick/dbus-next";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { Bus } from "./bus.ts";
import { DesktopServices } from "./desktop-services.ts";
import { fileIcon } from "./file-icon.ts";
import { pickersOf, pickPath } from "./file-pickers.ts";
import { DesktopNotifications } from "./notifications.ts";
import { watchClock, watchPower } from "./power.ts";
import { runProgram } from "./programs.ts";
import { systemServices } from "./services.ts";
import { createTray } from "./tray/tray.ts";
import { hasLeftButtons } from "./window-buttons.ts";

describe("the system's file dialogs", () => {
  const folder = { title: "A; B" };

  // The first row ends with a space before the line end: only the line end may go, since the space
  // belongs to the name.
  it.each([
    ["a path", { code: 0, output: "/home/a b \n" }, "/home/a b "],
    ["cancelled", { code: 1, output: "" }, null],
    ["no program", undefined, undefined],
  ])("%s", async (_, ended, expected) => {
    const run = vi.fn(async () => ended);
    expect(await pickPath(pickersOf("linux"), run, (picker) => picker.folder(folder))).toBe(expected);
    // Linux has two pickers. A missing program leads to the second one, while a choice or a
    // cancellation ends the search after the first.
    expect(run).toHaveBeenCalledTimes(ended ? 1 : 2);
  });

  it("take the user's words as words, never as a script", () => {
    const title = '" & (do shell script "x") & \'; Remove-Item x; \'';
    const [mac] = pickersOf("darwin");
    expect(mac?.folder({ title }).at(-1)).toBe(title);
    // The arguments before the title form the fixed script, so nothing of the title may appear in
    // them.
    expect(mac?.folder({ title }).slice(0, -1).join()).not.toContain("shell script");
    const [windows] = pickersOf("win32");
    // On Windows the text does stand inside the script, as a quoted string. Its own quotation
    // marks are doubled; the third one at the end closes the string.
    expect(windows?.folder({ title }).at(-1)).toContain("& ''; Remove-Item x; '''");
    // PowerShell treats typographic quotation marks like its own.
    expect(windows?.file({ title, path: "l’art" }).at(-1)).toContain("'l’’art'");
  });

  // The last row names a UTF-8 locale that isn't installed. The name alone would pass, so this row
  // covers the question to the `locale` program. An empty result means that LC_ALL was left alone.
  it.runIf(process.platform === "linux").each([
    ["C", "C.UTF-8"],
    ["C.UTF-8", ""],
    ["nowhere.UTF-8", "C.UTF-8"],
  ])("understand accents in a session with LANG=%s", async (LANG, expected) => {
    const { signal } = new AbortController();
    const ended = await runProgram("/bin/sh", ["-c", 'printf %s "$LC_ALL"'], { LANG }, signal);
    expect(ended?.output).toBe(expected);
  });
});

describe("programs and folders", () => {
  const folder = mkdtempSync(join(tmpdir(), "programs-"));
  afterAll(() => rmSync(folder, { recursive: true }));
  const { signal } = new AbortController();
  // The person's own folder has no entries or icons in this test, so the search must go on to the
  // shared one.
  const environment = { XDG_DATA_HOME: folder, XDG_DATA_DIRS: join(folder, "shared"), PATH: folder };
  const lay = (path: string, text: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text, { mode: 0o755 });
  };

  it("have the picture that the system's menu gives them", async () => {
    lay("shared/applications/a.desktop", "[Desktop Entry]\nExec=/opt/other\nIcon=other\n");
    lay("shared/applications/b.desktop", '[Desktop Entry]\nExec="/opt/My Editor/zed" %U\nIcon=dev.Zed\n');
    lay("shared/icons/hicolor/scalable/apps/dev.Zed.svg", "<svg/>");
    // The entry's program has a space in its folder and another folder than the path asked for. It
    // must match by its file name `zed`, after the entry for `other` was passed over.
    expect(await fileIcon("/usr/bin/zed", environment, signal, "linux")).toBe(
      "data:image/svg+xml;base64,PHN2Zy8+",
    );
    expect(await fileIcon("/usr/bin/code", environment, signal, "linux")).toBeNull();
    // The value of A ends in `code`, and B is empty. Both must be skipped as variables, which
    // leaves /snap/bin/pen as the program.
    lay(
      "shared/applications/c.desktop",
      "[Desktop Entry]\nExec=env A=/x/code B= /snap/bin/pen %F\nIcon=dev.Zed\n",
    );
    expect(await fileIcon("/snap/bin/pen", environment, signal, "linux")).toContain("PHN2Zy8+");
    lay("defaults", "#!/bin/sh\necho Zed\n");
    // The sixth argument is the source and the eighth the target. The script writes only if
    // `.icns` was added to the bare name that `defaults` printed, so a wrong path would give null.
    lay("sips", '#!/bin/sh\n[ "$6" = /Zed.app/Contents/Resources/Zed.icns ] && printf png >"$8"\n');
    expect(await fileIcon("/Zed.app", environment, signal, "darwin")).toBe("data:image/png;base64,cG5n");
  });

  it("are shown and not started, where a folder may be an application", async () => {
    // Records its arguments, so the test can see that the folder is revealed with `-R` and not
    // opened.
    lay("open", `#!/bin/sh\nprintf '%s ' "$@" >'${folder}/opened'\n`);
    mkdirSync(join(folder, "shop.app"));
    const { openPath } = systemServices(() => undefined, environment, signal, "darwin");
    expect(await openPath(join(folder, "shop.app"))).toBe("");
    expect(readFileSync(join(folder, "opened"), "utf8")).toBe(`-R ${folder}/shop.app `);
  });
});

// The columns are the desktop, the layout in the GTK settings file, the layout that `gsettings`
// prints, and whether the buttons are on the left. The two layouts disagree in each row, so
// reading the wrong source turns the result around. Without a named desktop the file counts, and
// on GNOME the answer of `gsettings`. A menu on the left is not a button.
it.runIf(process.platform === "linux").each([
  ["", "close,minimize:", ":close", true],
  ["", "menu:minimize,maximize,close", "close:", false],
  ["ubuntu:GNOME", ":close", "close,maximize:", true],
  ["GNOME", "close:", "appmenu:close", false],
])("knows where desktop %j has a window's buttons", async (desktop, written, asked, expected) => {
  const home = mkdtempSync(join(tmpdir(), "buttons-"));
  mkdirSync(join(home, "gtk-3.0"));
  writeFileSync(join(home, "gtk-3.0/settings.ini"), `[Settings]\ngtk-decoration-layout=${written}\n`);
  writeFileSync(join(home, "gsettings"), `#!/bin/sh\necho "'${asked}'"\n`, { mode: 0o755 });
  const environment = { XDG_CURRENT_DESKTOP: desktop, XDG_CONFIG_HOME: home, PATH: home };
  expect(await hasLeftButtons(environment)).toBe(expected);
  rmSync(home, { recursive: true });
});

it("notices a sleep by the clock where the system does not tell", () => {
  // Must come before `watchClock`, which takes `Date.now` when it is called and would otherwise
  // keep the real clock.
  vi.useFakeTimers();
  const told = vi.fn();
  const timer = watchClock(told);
  // Six looks, each 10 seconds after the last, stay below the limit of 30 seconds.
  vi.advanceTimersByTime(60_000);
  expect(told).not.toHaveBeenCalled();
  // Moves the clock by an hour without running the timer. The next look then finds 3,610 seconds
  // since the last one and reports a sleep.
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(10_000);
  expect(told.mock.calls).toEqual([["suspend"], ["resume"]]);
  clearInterval(timer);
  vi.useRealTimers();
});

/**
 * Awaited here and not in `beforeAll`, because `skipIf` needs the answer while the tests are being
 * collected.
 */
const daemon = await startBus();
if (!daemon) console.log("Tray and notifications are not tried: there is no dbus-daemon.");

describe.skipIf(!daemon)("the desktop's services", () => {
  const environment = { DBUS_SESSION_BUS_ADDRESS: daemon?.address ?? "" };
  let ours: Bus;
  let desktop: Bus;
  const calls: { member: string; body: unknown[] }[] = [];
  /** Called after each answer. */
  let answered = (_member: string) => {};

  /** Simulates the desktop: owns a name on the bus, records the calls and answers them. */
  const serve = async (name: string, answers: Record<string, [signature: string, ...body: unknown[]]>) => {
    // Returning false leaves a call without a prepared answer to other handlers, so several served
    // names can exist on one connection.
    desktop.messages.addMethodHandler((message: dbus.Message) => {
      const answer = answers[message.member];
      if (!answer) return false;
      calls.push({ member: message.member, body: message.body });
      const [signature, ...body] = answer;
      desktop.messages.send(dbus.Message.newMethodReturn(message, signature, body));
      answered(message.member);
      return true;
    });
    // Takes the name only after the handler is in place, so whoever waits for the name gets
    // answers from the start.
    await desktop.messages.requestName(name);
  };
  /** The services on a desktop whose file dialog is this script. */
  const servicesWith = (folder: string, dialog: string) => {
    writeFileSync(join(folder, "zenity"), dialog, { mode: 0o755 });
    return new DesktopServices({
      ...{ name: "Workbench", icon: "", windows: [], overlaysOf: () => undefined, headless: false },
      ...{ dark: () => false, portuguese: () => false },
      environment: { ...environment, PATH: folder, LANG: "C.UTF-8" },
    });
  };
  // The list is never emptied, so it also holds calls from earlier tests. A test that counts must
  // remember where it began.
  const callsOf = (member: string) => calls.filter((call) => call.member === member).map(({ body }) => body);

  beforeAll(async () => {
    const connect = async () => {
      const bus = await Bus.connect("session", environment);
      if (!bus) throw new Error("The bus cannot be reached.");
      return bus;
    };
    [ours, desktop] = [await connect(), await connect()];
  });

  afterAll(async () => {
    ours.close();
    desktop.close();
    // Waits for the exit after the kill, so the daemon doesn't outlive the tests.
    daemon?.child.kill();
    if (daemon) await once(daemon.child, "exit");
  });

  it("show notifications and tell their clicks", async () => {
    const name = "org.freedesktop.Notifications";
    const notifications = new DesktopNotifications(async () => ours, "Workbench", "icon.png");
    const none = new DesktopNotifications(async () => undefined, "Workbench", "");
    expect(await none.supported()).toBe(false);
    // Every notification gets the number 7. The ability `body-markup` makes the class escape the
    // text, which the check of the body below relies on.
    await serve(name, { GetCapabilities: ["as", ["body-markup", "actions"]], Notify: ["u", 7] });
    expect(await notifications.supported()).toBe(true);
    const clicked = vi.fn();
    await notifications.show({ title: "Done", body: "<b> & 3 min" }, clicked);
    const [shown] = callsOf("Notify");
    expect(shown?.slice(3, 5)).toEqual(["Done", "&#60;b&#62; &#38; 3 min"]);
    // Number 8 belongs to no notification, so only the second signal may reach the callback.
    desktop.signal("/org/freedesktop/Notifications", `${name}.ActionInvoked`, "us", [8, "default"]);
    desktop.signal("/org/freedesktop/Notifications", `${name}.ActionInvoked`, "us", [7, "default"]);
    await vi.waitFor(() => expect(clicked).toHaveBeenCalledTimes(1));

    // A busy host reads the notification's number and the click at once.
    answered = (member) => {
      if (member !== "Notify") return;
      desktop.signal("/org/freedesktop/Notifications", `${name}.ActionInvoked`, "us", [7, "default"]);
      // Blocks the whole thread for 100 milliseconds. Both connections live in this process, so
      // the answer and the click are waiting together when the application's side reads again. The
      // callback must be registered before that click is handled.
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100);
    };
    const clickedAtOnce = vi.fn();
    await notifications.show({ title: "Done", body: "" }, clickedAtOnce);
    await vi.waitFor(() => expect(clickedAtOnce).toHaveBeenCalledTimes(1));
  });

  it("tell nobody what the end of the application ends, and open a new dialog in place of a lost one", async () => {
    const folder = mkdtempSync(join(tmpdir(), "services-"));
    // The first run leaves a mark and hangs; the second finds the mark and prints a path. `exec`
    // replaces the shell with `sleep`, so ending the process leaves no child behind.
    const script = `#!/bin/sh\n[ -e '${folder}/lost' ] && echo /picked && exit\n>'${folder}/lost'; exec /bin/sleep 60\n`;
    const services = servicesWith(folder, script);
    const lost = services.dialogs.openFolder({ title: "Folder" });
    // The first dialog must be running before the second is asked for, or the two scripts could
    // race for the mark.
    await vi.waitFor(() => expect(existsSync(join(folder, "lost"))).toBe(true));
    expect(await services.dialogs.openFolder({ title: "Folder" })).toBe("/picked");
    // Undefined and not null, since the user didn't cancel the lost dialog.
    expect(await lost).toBeUndefined();

    const before = callsOf("Notify").length;
    await services.notifications.show({ title: "Done", body: "" }, () => {});
    services.end();
    await services.notifications.show({ title: "Ended", body: "" }, () => {});
    // Only the notification from before `end` may have reached the desktop.
    expect(callsOf("Notify").slice(before)).toMatchObject([{ 3: "Done" }]);
    await services.close();
    rmSync(folder, { recursive: true });
  });

  it("choose files for a page where the desktop doesn't do it for the browser", async () => {
    const folder = mkdtempSync(join(tmpdir(), "services-"));
    const choose = async () => {
      const services = servicesWith(folder, "#!/bin/sh\necho '/a b'\necho /c\n");
      const files = await services.dialogs.openFiles(true);
      await services.close();
      return files;
    };
    expect(await choose()).toEqual(["/a b", "/c"]);
    // From here on the portal exists on the bus and the name stays taken, so the case without it
    // has to come first. New services are made for each case.
    await serve("org.freedesktop.portal.Desktop", { Get: ["v", new dbus.Variant("u", 4)] });
    expect(await choose()).toBeUndefined();
    rmSync(folder, { recursive: true });
  });

  it("tell when the machine sleeps and wakes", async () => {
    const told = vi.fn();
    // The session bus stands in for the system bus here. The call returns once the signal is
    // subscribed to, so signals sent afterwards aren't lost.
    await watchPower(Promise.resolve(ours), told);
    for (const sleeping of [true, false]) {
      desktop.signal("/org/freedesktop/login1", "org.freedesktop.login1.Manager.PrepareForSleep", "b", [
        sleeping,
      ]);
    }
    await vi.waitFor(() => expect(told.mock.calls).toEqual([["suspend"], ["resume"]]));
  });

  it("show a tray icon with its menu, also when the panel comes later", async () => {
    const clicked = vi.fn();
    const open = vi.fn();
    // Size 1 at scale 2 makes a picture of 2 by 2 pixels, hence four alpha values.
    const icon = { size: 1, scale: 2, alpha: Uint8Array.of(0, 64, 128, 255), template: false };
    const menu = [{ id: "open", label: "Open a_b", run: open }, { kind: "separator" as const }];
    const desktopBus = { name: "Workbench", environment, bus: async () => ours };
    // The tray is made before anything on the bus can accept it. It has to register when the
    // watcher's name appears.
    const tray = createTray(desktopBus, { icon, tooltip: "2 sessions", menu, clicked }, "linux");
    await serve("org.kde.StatusNotifierWatcher", { RegisterStatusNotifierItem: [""] });
    expect(tray.isShown()).toBe(false);
    await vi.waitFor(() => expect(callsOf("RegisterStatusNotifierItem")).toHaveLength(1));
    await vi.waitFor(() => expect(tray.isShown()).toBe(true));
    const [[service]] = callsOf("RegisterStatusNotifierItem") as [[string]];

    const read = async (property: string) => {
      const words = ["org.kde.StatusNotifierItem", property];
      const [value] = await desktop.call(
        service,
        "/StatusNotifierItem",
        "org.freedesktop.DBus.Properties.Get",
        "ss",
        words,
      );
      return (value as dbus.Variant).value;
    };
    // Each pixel has four bytes with alpha first, so 64 becomes 64, 0, 0, 0.
    const black = (alpha: number) => [alpha, 0, 0, 0];
    const [[width, height, pixels]] = (await read("IconPixmap")) as [[number, number, Uint8Array]];
    expect([width, height, [...pixels]]).toEqual([2, 2, [0, 64, 128, 255].flatMap(black)]);
    tray.set({ tooltip: "3 sessions" });
    expect(await read("ToolTip")).toEqual(["", [], "3 sessions", ""]);

    await desktop.call(
      service,
      "/StatusNotifierItem",
      "org.kde.StatusNotifierItem.Activate",
      "ii",
      [900, 20],
    );
    expect(clicked).toHaveBeenCalledExactlyOnceWith({ x: 900, y: 20, width: 1, height: 1 });

    const path = String(await read("Menu"));
    // Asks for the tree from the root, 0, to any depth, -1, with all properties.
    const [, layout] = await desktop.call(service, path, "com.canonical.dbusmenu.GetLayout", "iias", [
      0,
      -1,
      [],
    ]);
    const [, , children] = layout as [number, object, dbus.Variant<[number, Record<string, dbus.Variant>]>[]];
    const entries = children.map(({ value: [id, properties] }) => [
      id,
      properties.label?.value ?? properties.type?.value,
    ]);
    // The underscore is doubled because a single one marks the access key in these menus.
    expect(entries).toEqual([
      [1, "Open a__b"],
      [2, "separator"],
    ]);
    const event = [1, "clicked", new dbus.Variant("s", ""), 0];
    await desktop.call(service, path, "com.canonical.dbusmenu.Event", "isvu", event);
    expect(open).toHaveBeenCalledTimes(1);
    const updated = vi.fn();
    await desktop.onSignal({ interface: "com.canonical.dbusmenu", member: "LayoutUpdated" }, updated);
    tray.set({ menu });
    tray.set({ menu: [{ id: "open", label: "Abrir" }] });
    // Setting an equal menu must send nothing. Only the new label counts, and it raises the
    // revision to 2 for the root, 0.
    await vi.waitFor(() => expect(updated.mock.calls).toEqual([[[2, 0]]]));
    const label = await desktop.call(service, path, "com.canonical.dbusmenu.GetProperty", "is", [1, "label"]);
    expect(label).toMatchObject([{ value: "Abrir" }]);
    tray.dispose();
    // A disposed tray leaves the bus, so reading from its service has to fail in the end.
    await vi.waitFor(() => expect(read("Title")).rejects.toThrow());
  });
});

async function startBus(): Promise<{ child: ChildProcess; address: string } | undefined> {
  // Without a fork, the daemon stays the direct child that `afterAll` can kill.
  const child = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  // The printed address shows that the daemon is ready. If the program doesn't exist, the error
  // wins the race and the result is undefined.
  const address = await Promise.race([
    once(child.stdout, "data").then(([text]) => String(text).trim()),
    once(child, "error").then(() => undefined),
  ]);
  return address ? { child, address } : undefined;
}
