// The whole check: set-up, format and lint, types, build, then the tests. CI runs exactly this.
// With words behind it (`npm test -- src/host/git`) it runs only the tests they name.
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { root, setUp } from "./setup.mjs";

setUp();

const run = (script, words = [], { advice = "", env = process.env } = {}) => {
  const { status } = spawnSync(process.execPath, [script, ...words], { cwd: root, stdio: "inherit", env });
  if (status === 0) return;
  if (advice) console.error(advice);
  process.exit(status ?? 1);
};

const wanted = process.argv.slice(2);
if (wanted.length === 0) {
  const check = ["ci", "--colors=off", "--diagnostic-level=error", "."];
  run("node_modules/@biomejs/biome/bin/biome", check, { advice: "`npm run format` mends most of this." });
  run("scripts/types.mjs");
}
run("scripts/build.mjs");
const home = mkdtempSync(join(tmpdir(), "test-home-"));
process.on("exit", () => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
run("node_modules/vitest/vitest.mjs", ["run", ...wanted], { env: surroundings() });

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
  return { ...Object.fromEntries(kept), HOME: home, LANG: "C.UTF-8", GIT_CONFIG_NOSYSTEM: "1" };
}
