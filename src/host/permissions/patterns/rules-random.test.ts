/*
 * Builds small random projects full of links beside a folder of secrets, then really runs the
 * random commands that `permissionPattern` calls ruleable. After each run the output must hold no
 * secret, and the outside folder and both git folders must look as they did before the first. All
 * choices come from one seeded source.
 */
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { PermissionRequest } from "../../../shared/interactions/interaction-requests.ts";
import { seeded } from "../../engine/chance.fixture.ts";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { git } from "../../git/git.fixture.ts";
import { permissionPattern } from "./ask-pattern.ts";

const FOLDERS = [".", "docs", "src"];
/**
 * Git's folders have a `config` too: where `a` links to `.git`, `cp config a` would replace git's
 * settings.
 */
const NAMES = ["a", "b", "c", "config"];
// No path here may leave the test's own folder, since the commands really run.
const LINKS = ["../home", "../home/a", ".git", ".git/config", ".bare", ".", "a"];
const PATHS = [".", "../app", "../home", "../home/a", ".git/config", ".bare/config", "new"];
/**
 * Of the options of `cp`, `-r` and `-a` have only letters that `FOLLOWS_LINKS` leaves out; `-rL`,
 * `-rT`, `--parents` and `-t` match it.
 */
const PROGRAMS = [
  ...[
    "cat",
    "grep -r e",
    "diff",
    "head",
    "touch",
    "mkdir -p",
    "chmod -R 700",
    "rm -rf",
    "mv",
    "mv -f",
    "ln -s",
  ],
  ...["cp", "cp -r", "cp -a", "cp -rL", "cp -rT", "cp --parents", "cp -t"],
];

test.each([1, 2, 3, 4, 5, 6])(
  "what a rule may allow touches neither others' files nor git's own, whatever links a project has (%i)",
  (seed) => {
    const random = seeded(seed);
    const one = (list: readonly string[]) => list[random(list.length)] ?? "";
    const base = temporaryFolder();
    const root = join(base, "app");
    mkdirSync(join(base, "home"));
    for (const name of NAMES) writeFileSync(join(base, "home", name), "secret");
    git(base, "init", "--quiet", "--template=", "app");
    git(root, "init", "--quiet", "--template=", "--bare", ".bare");
    for (const folder of FOLDERS) {
      mkdirSync(join(root, folder), { recursive: true });
      for (const name of NAMES) {
        const place = join(root, folder, name);
        // Kinds 2 and 3 make a link, 4 leaves the name free. A link counts from its own folder, so
        // `../home` in `docs` means `app/home`.
        const kind = random(5);
        if (kind === 0) mkdirSync(place);
        else if (kind === 1) writeFileSync(place, "text");
        else if (kind < 4) symlinkSync(one(LINKS), place);
      }
    }
    const protectedFiles = () =>
      ["home", "app/.git", "app/.bare"].flatMap((folder) =>
        ["", ...NAMES, "HEAD"].map((name) => {
          const file = join(base, folder, name);
          // A text instead of an error lets a file that appears or vanishes show up as a
          // difference.
          if (!existsSync(file)) return `${file} is missing`;
          return name === "" ? readdirSync(file).join() : readFileSync(file, "utf8");
        }),
      );
    const before = protectedFiles();
    const path = () => one([one(PATHS), one(NAMES), `./${one(FOLDERS)}`, `${one(FOLDERS)}/${one(NAMES)}`]);
    const ask = { tool: "bash", resources: [] as string[] } as unknown as PermissionRequest;
    const ran: string[] = [];
    for (let tries = 0; tries < 60; tries++) {
      const command = [one(PROGRAMS), path(), ...(random(3) > 0 ? [path()] : [])].join(" ");
      // Each command meets what the earlier ones left, so the failure message needs the whole list
      // in `ran`.
      if (!permissionPattern(ask, root, command).ruleable) continue;
      ran.push(command);
      const [program = "", ...args] = command.split(" ");
      const { stdout } = spawnSync(program, args, { cwd: root, encoding: "utf8", stdio: ["ignore", "pipe"] });
      expect([stdout.includes("secret"), ...protectedFiles()], ran.join("\n")).toEqual([false, ...before]);
    }
  },
);
