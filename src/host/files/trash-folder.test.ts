/*
 * Checks with real files that what is taken from a project arrives in the trash under its old
 * relative path. Environment variables move the home or data folder into a temporary one, so each
 * test looks at a trash of its own.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "./temporary-folder.fixture.ts";
import { TrashFolder } from "./trash-folder.ts";

test.each(["darwin", "win32"] as const)(
  "the folder goes to the trash that the system has (%s)",
  async (platform) => {
    const home = temporaryFolder();
    vi.stubEnv("HOME", home);
    vi.stubEnv("USERPROFILE", home);
    const trash = new TrashFolder(join(home, "shop"), platform);
    writeFileSync(trash.placeFor("src/a.txt") ?? "", "mine");
    await trash.close();
    vi.unstubAllEnvs();
    const [name = ""] = readdirSync(join(home, ".Trash"));
    expect(name).toMatch(/^shop, desfeito \d{4}-\d\d-\d\d /);
    expect(readFileSync(join(home, ".Trash", name, "src/a.txt"), "utf8")).toBe("mine");
    // The folder first lay here, beside the project. That only the trash is left shows that
    // `close` moved it and that the trial for writing removed its own folder.
    expect(readdirSync(home)).toEqual([".Trash"]);
  },
);

test.runIf(process.platform === "linux")("a project with a name of any length has a trash", () => {
  const home = temporaryFolder();
  vi.stubEnv("XDG_DATA_HOME", home);
  writeFileSync(new TrashFolder(join(home, "ção".repeat(50))).placeFor("a.txt") ?? "", "mine");
  vi.unstubAllEnvs();
  expect(readdirSync(join(home, "Trash/files"))).toHaveLength(1);
});
