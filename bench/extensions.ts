/*
 * Builds a throwaway tree of plugins, skills, a home folder and a project, then times how the host
 * lists skills and finds lifecycle hooks in it. Each figure hands a callback to withExtensions,
 * which lends it the tree's paths and deletes the tree afterwards, even when the callback throws.
 * Touching one plugin manifest makes the tree count as changed, waiting for SETTLED_MS lets it
 * count as unchanged, and the figures differ mainly in which of the two comes before the timed
 * call.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { discoverLifecycleHooks } from "../src/host/hooks/discovery.ts";
import { listSkills } from "../src/host/skills/skill-list.ts";
import type { SkillEnvironment } from "../src/host/skills/skill-places.ts";
import { type Figure, medianTime } from "./figure.ts";

const PLUGINS = 20;
const SKILLS = 300;
/** For this long after a change, files count as still changing. */
const SETTLED_MS = 80;
/**
 * What one discovery is weighed against: with 250 ms here, the goal of 0.01 allows a median of 2.5
 * ms.
 */
const RECHECK_MS = 250;

export const figures: Figure[] = [
  {
    name: "skills.list",
    goal: "<=3",
    measure: () =>
      withExtensions(async (extensions) => {
        const files = listedFiles(extensions.root);
        const readAll = () => files.map((file) => readFileSync(file, "utf8"));
        const listings: number[] = [];
        const readings: number[] = [];
        // By turns, so that both meet the same machine.
        for (let round = 0; round < 200; round++) {
          // Outside the timed part, so that the listing counts but not the change that forces it.
          touch(extensions);
          listings.push(await timeOf(() => list(extensions)));
          readings.push(await timeOf(readAll));
        }
        return quickTime(listings) / quickTime(readings);
      }),
  },
  {
    name: "skills.again",
    goal: "<=0.1",
    measure: () =>
      withExtensions(async (extensions) => {
        const first = await firstListing(extensions);
        // Without the wait the manifest touched last would still count as changing. The untimed
        // listing that follows is the first to meet settled files, before the counted ones start.
        await wait(SETTLED_MS);
        await list(extensions);
        return (await medianTime(50, () => list(extensions))) / first;
      }),
  },
  {
    // The part of a core that it takes to watch twenty plugins while a hook runs.
    name: "hooks.watch",
    goal: "<=0.01",
    measure: () =>
      withExtensions(async ({ environment: { storeRoot }, project }) => {
        await wait(SETTLED_MS);
        // Finding nothing would pass as being fast. Plugins 0, 5, 10 and 15 have hooks, so there
        // must be some.
        if (discoverLifecycleHooks(project, storeRoot).hooks.length === 0) throw new Error("no hooks");
        return (await medianTime(50, () => discoverLifecycleHooks(project, storeRoot))) / RECHECK_MS;
      }),
  },
];

interface Extensions {
  root: string;
  environment: SkillEnvironment;
  project: string;
}

/** After a change of a plugin everything is looked through again. */
function touch({ root }: Extensions): void {
  const now = new Date();
  utimesSync(join(root, "plugin-0/.claude-plugin/plugin.json"), now, now);
}

const list = ({ environment, project }: Extensions) => listSkills(project, environment);

/**
 * The touch lies inside the timed run here, unlike in skills.list, so its cost is part of the
 * median.
 */
function firstListing(extensions: Extensions): Promise<number> {
  return medianTime(25, () => {
    touch(extensions);
    return list(extensions);
  });
}

/** Of the rounds that other programs hardly disturbed; they disturb a long one more often than a short one. */
const quickTime = (times: readonly number[]) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length / 10)] ?? Number.NaN;

async function timeOf(run: () => unknown): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}

/** The files that a listing of the skills reads. */
const listedFiles = (root: string) =>
  readdirSync(root, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name !== "hooks.json")
    .map((entry) => join(entry.parentPath, entry.name));

/** Half of the skills lie in plugins, the others in the home folder and the project. */
async function withExtensions(measure: (extensions: Extensions) => Promise<number>): Promise<number> {
  // The system's temp folder may be reached through a link. With the real path, the install paths
  // written below match paths that have been resolved.
  const root = realpathSync(mkdtempSync(join(tmpdir(), "extensions-")));
  const write = (path: string, content: unknown) => {
    const file = join(root, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
  };
  const skill = (name: string) =>
    `---\nname: ${name}\ndescription: Does what ${name} says\n---\n${"Do it well. ".repeat(200)}`;
  const plugins: Record<string, object> = {};
  for (let index = 0; index < PLUGINS; index++) {
    const name = `plugin-${index}`;
    plugins[`${name}@shop`] = { installPath: join(root, name), version: "1.0.0", enabled: true };
    write(`${name}/.claude-plugin/plugin.json`, { name });
    write(`${name}/commands/ship.md`, "Ship it.");
    if (index % 5 === 0) write(`${name}/hooks/hooks.json`, { Stop: [{ type: "command", command: "true" }] });
  }
  for (let index = 0; index < SKILLS; index++) {
    const places = [`plugin-${index % PLUGINS}/skills`, "home/.claude/skills", "project/.agents/skills"];
    // Even numbers go to plugins: 22 lands in plugin-2, and only the even plugins get skills, 15
    // each. Of the odd numbers, 5 goes to the home folder and 7 to the project, which makes 75 for
    // each.
    const place = index % 2 === 0 ? places[0] : places[1 + (index % 4 === 1 ? 0 : 1)];
    write(`${place}/skill-${index}/SKILL.md`, skill(`skill-${index}`));
  }
  write("store/plugins.json", { version: 1, plugins });
  // Without the recursive option this needs the project folder to exist, and the skills written
  // above have made it.
  mkdirSync(join(root, "project/.git"));
  const home = join(root, "home");
  const environment = {
    ...{ home, codexHome: join(home, ".codex"), claudeConfigDir: join(home, ".claude") },
    ...{ managedSkills: join(root, "store/skills"), managedLabel: "", storeRoot: join(root, "store") },
  };
  try {
    return await measure({ root, environment, project: join(root, "project") });
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}
