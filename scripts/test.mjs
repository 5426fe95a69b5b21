// The whole check: set-up, format and lint, types, build, then the tests. CI runs exactly this.
// With words behind it (`npm test -- src/host/git`) it runs only the tests they name.
import { spawnSync } from "node:child_process";
import { root, setUp } from "./setup.mjs";

setUp();

const run = (script, words = [], advice = "") => {
  const { status } = spawnSync(process.execPath, [script, ...words], { cwd: root, stdio: "inherit" });
  if (status === 0) return;
  if (advice) console.error(advice);
  process.exit(status ?? 1);
};

const wanted = process.argv.slice(2);
if (wanted.length === 0) {
  const check = ["ci", "--colors=off", "--diagnostic-level=error", "."];
  run("node_modules/@biomejs/biome/bin/biome", check, "`npm run format` mends most of this.");
  run("scripts/types.mjs");
}
run("scripts/build.mjs");
run("node_modules/vitest/vitest.mjs", ["run", ...wanted]);
