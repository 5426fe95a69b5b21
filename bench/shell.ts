import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Shell } from "../src/shell/contract.ts";
import { startShell } from "../src/shell/shell.ts";
import { driveWorkbench } from "../src/shell/testing.ts";
import type { Figure } from "./figure.ts";

const folder = "src/shell/demonstration";

/** Opens the demonstration page; answers the time from the start to its first message. */
async function open(userData: string): Promise<{ shell: Shell; time: number }> {
  const start = performance.now();
  const shell = await startShell({
    name: "Demonstration",
    version: "1",
    packaged: false,
    folders: { userData, resources: "", program: "" },
    pageFolder: folder,
    icon: "",
    language: () => "en",
    headless: true,
    testing: true,
    endProcess: () => {},
  });
  shell.channels.answer("bootstrap", () => ({ ready: true }));
  shell.channels.handle("echo", (_, value) => value);
  const usable = new Promise((resolve) => shell.channels.listen("usable", resolve));
  const bridge = readFileSync(join(folder, "bridge.js"), "utf8");
  shell.openWindow({ url: shell.home, bridge, bounds: { width: 900, height: 600 } });
  await usable;
  return { shell, time: performance.now() - start };
}

const withUserData = async (measure: (userData: string) => Promise<number>) => {
  const userData = mkdtempSync(join(tmpdir(), "shell-"));
  try {
    return await measure(userData);
  } finally {
    rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
  }
};

export const figures: Figure[] = [
  {
    name: "requests a second from a page, 1 KB, 16 at once",
    goal: ">=3000",
    measure: () =>
      withUserData(async (userData) => {
        const { shell } = await open(userData);
        const { page, close } = await driveWorkbench(userData);
        const measure = () => page.evaluate("measure(16, 1000)") as Promise<number>;
        await measure();
        const rate = await measure();
        await close();
        await shell.exit(0);
        return rate;
      }),
  },
  {
    name: "milliseconds from the start to a usable page, browser profile known",
    goal: "<=3000",
    measure: () =>
      withUserData(async (userData) => {
        await (await open(userData)).shell.exit(0);
        const { shell, time } = await open(userData);
        await shell.exit(0);
        return time;
      }),
  },
];
