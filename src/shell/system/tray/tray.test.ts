/*
 * Tests the tray with a real child process, a small Node script that bears the name of the
 * system's program and is found first in the PATH. The script notes its input in a file and prints
 * the tooltip back as an event, so a test triggers a click or a choice by setting a tooltip. Both
 * platforms go through the same tests, whatever system they run on.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { MenuItem } from "../../contract.ts";
import { createTray, type StatusTray } from "./tray.ts";

/** Records its input, and reports the events that the icon's tooltip names. */
const PROGRAM = `#!/usr/bin/env node
const { appendFileSync } = require("node:fs");
const lines = require("node:readline").createInterface({ input: process.stdin });
const note = (line) => appendFileSync(__filename + ".heard", line + "\\n");
note("start");
lines.on("line", (line) => {
  note(line);
  const { icon, tooltip } = JSON.parse(line);
  if (icon) console.log("shown");
  if (tooltip === "end") process.exit(3);
  if (tooltip) console.log(tooltip);
});
lines.on("close", () => note("close"));
`;

/**
 * Size 1 at scale 2 makes a side of 2, hence four alpha values.
 */
const icon = { size: 1, scale: 2, alpha: Uint8Array.of(0, 64, 128, 255), template: true };

describe.each([
  ["darwin", "osascript"],
  ["win32", "powershell.exe"],
] as const)("on %s", (platform, program) => {
  let folder: string;
  let tray: StatusTray | undefined;
  const run = vi.fn();
  const clicked = vi.fn();
  const lost = vi.fn();
  const menu: MenuItem[] = [
    { id: "open", label: "Abrir “a & b” 日", run },
    { kind: "separator" },
    { kind: "submenu", label: "More", items: [{ id: "off", label: "Off", enabled: false }] },
  ];

  const show = () => {
    // The old PATH stays behind the folder, because the script's first line must still find node.
    const environment = { PATH: [folder, process.env.PATH].join(delimiter) };
    const surroundings = { name: "", environment, bus: async () => undefined };
    tray = createTray(surroundings, { icon, tooltip: "", menu, clicked, lost }, platform);
    return tray;
  };
  const heard = async () => (await readFile(join(folder, `${program}.heard`), "utf8")).trimEnd().split("\n");

  beforeEach(async () => {
    // Only the timers are simulated. The clock stays real, so a program that ends at once counts
    // as short-lived.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    folder = await mkdtemp(join(tmpdir(), "tray-"));
    await writeFile(join(folder, program), PROGRAM, { mode: 0o755 });
  });
  afterEach(async () => {
    // Ends the program's input, upon which it closes, before its folder is removed.
    tray?.dispose();
    vi.restoreAllMocks();
    vi.useRealTimers();
    await rm(folder, { recursive: true });
  });

  it("a program of the system shows the icon, and tells what is clicked", async () => {
    const shown = show();
    expect(shown.isShown()).toBe(false);
    await vi.waitFor(() => expect(shown.isShown()).toBe(true));
    // The icon is the same object and the menu gives the same text, so only the tooltip is sent.
    shown.set({ icon, tooltip: "clicked 900.5 0 24 22", menu });
    await vi.waitFor(() => expect(clicked).toHaveBeenCalledWith({ x: 900.5, y: 0, width: 24, height: 22 }));
    shown.set({ tooltip: "chosen 0" });
    await vi.waitFor(() => expect(run).toHaveBeenCalledTimes(1));
    const noticed = vi.fn();
    shown.notify?.({ title: "Done", body: "" }, noticed);
    shown.set({ tooltip: "noticed" });
    await vi.waitFor(() => expect(noticed).toHaveBeenCalledTimes(1));

    const [, menuLine = "", ...others] = await heard();
    // Printable ASCII only: the quotes and the Japanese sign must arrive as escapes, which parsing
    // turns back.
    expect(menuLine).toMatch(/^[ -~]+$/);
    expect(JSON.parse(menuLine)).toEqual({
      menu: [
        { label: "Abrir “a & b” 日", number: 0, enabled: true },
        {},
        { label: "More", enabled: true, items: [{ label: "Off", number: 1, enabled: false }] },
      ],
    });
    // A part is sent again only if it has changed.
    expect(others.map((line) => Object.keys(JSON.parse(line))[0])).toEqual([
      ...["tooltip", "icon", "tooltip", "tooltip", "notice", "tooltip"],
    ]);
    shown.dispose();
    expect(shown.isShown()).toBe(false);
    await vi.waitFor(async () => expect((await heard()).at(-1)).toBe("close"));
  });

  it("one that ends is started again, and given up when it keeps ending", async () => {
    const logged = vi.spyOn(console, "error").mockReturnValue();
    const shown = show();
    await vi.waitFor(() => expect(shown.isShown()).toBe(true));
    // The tooltip is remembered and sent to each new program, so every restart ends with code 3 as
    // well.
    shown.set({ tooltip: "end" });
    await vi.waitFor(() => {
      // Each attempt skips the pause before a restart, while the processes themselves take real
      // time.
      vi.advanceTimersByTime(1000);
      expect(lost).toHaveBeenCalledTimes(1);
    }, 5000);
    expect(shown.isShown()).toBe(false);
    expect(logged.mock.calls).toEqual([[expect.any(String), `${program} ended with code 3.`]]);
    // The fourth short life in a row reaches the limit, so there is no fifth start.
    expect((await heard()).filter((line) => line === "start")).toHaveLength(4);
  });

  it("without the program there is no icon", async () => {
    const logged = vi.spyOn(console, "error").mockReturnValue();
    // The mock is shared with the test before, which has called it.
    lost.mockClear();
    await rm(join(folder, program));
    const shown = show();
    await vi.waitFor(() => {
      vi.advanceTimersByTime(1000);
      expect(logged).toHaveBeenCalledWith(expect.any(String), expect.stringContaining("ENOENT"));
    });
    // Nobody is told of a loss, because the icon never stood. The logged reason is the error from
    // the start, which takes precedence over an exit code.
    expect([shown.isShown(), lost.mock.calls]).toEqual([false, []]);
  });
});
