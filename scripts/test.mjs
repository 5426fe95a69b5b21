// The whole check: set-up, format and lint, types, build, then the tests. CI runs exactly this.
// With words behind it (`npm test -- src/host/git`) it runs only the tests they name.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { root, setUp } from "./setup.mjs";

await setUp();

/** Runs programs at the same time. Goes on once all have succeeded. */
const run = async (programs, { advice = "", env = process.env } = {}) => {
  const ends = programs.map(async (words) => {
    const child = spawn(process.execPath, words, { cwd: root, stdio: "inherit", env });
    const [status] = await once(child, "exit");
    return status ?? 1;
  });
  const failure = (await Promise.all(ends)).find((status) => status !== 0);
  if (failure === undefined) return;
  if (advice) console.error(advice);
  process.exit(failure);
};

const wanted = process.argv.slice(2);
const build = ["scripts/build.mjs"];
if (wanted.length === 0) {
  const check = [
    "node_modules/@biomejs/biome/bin/biome",
    "ci",
    "--colors=off",
    "--diagnostic-level=error",
    ".",
  ];
  await run([check], { advice: "`npm run format` mends most of this." });
  await run([["scripts/types.mjs"], build]);
} else await run([build]);
const home = mkdtempSync(join(tmpdir(), "test-home-"));
process.on("exit", () => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
await run([["node_modules/vitest/vitest.mjs", "run", ...wanted]], { env: surroundings() });

/**
 * Tests find the same everywhere: a home of their own, a name for Git, and no settings of the person's. Git doesn't look
 * after each commit whether there is something to tidy up, which would start one more program.
 */
function surroundings() {
  writeFileSync(
    join(home, ".gitconfig"),
    "[user]\n\tname = Ana\n\temail = ana@example.test\n[init]\n\tdefaultBranch = main\n[maintenance]\n\tauto = false\n",
  );
  const isTheirs = (name) =>
    /^(?:GIT|XDG|LC|DBUS)_|^(?:LANG|LANGUAGE|DISPLAY|WAYLAND_DISPLAY)$/.test(name) ||
    /^VORQ_(?!BUILD_|BROWSER_BIN$)/.test(name);
  const kept = Object.entries(process.env).filter(([name]) => !isTheirs(name));
  return {
    ...Object.fromEntries(kept),
    ...{ HOME: home, LANG: "C.UTF-8", GIT_CONFIG_NOSYSTEM: "1" },
    // The tests start thousands of programs that end at once. Memory for each of their threads costs a twentieth.
    MALLOC_ARENA_MAX: "1",
  };
}
