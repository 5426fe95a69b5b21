import { readdirSync, readFileSync } from "node:fs";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";
import { buildConstants } from "./scripts/brand.mjs";

const ignored = ["**/node_modules/**", "dist/**"];
const BROWSER = "**/*.browser.test.ts";
/** Who puts something else in a module's place, or runs a whole host, gets a process of its own. */
const ALONE = ["gateway-client", "src", "stand-ins"]
  .flatMap((room) => readdirSync(room, { recursive: true, encoding: "utf8" }).map((name) => join(room, name)))
  .filter((file) => /\.test\.tsx?$/.test(file) && !file.includes("node_modules"))
  .filter((file) => /vi\.mock\(|RealHost/.test(readFileSync(file, "utf8")))
  .map((file) => file.replaceAll("\\", "/"));

const unit = {
  testTimeout: 300_000,
  // On a fresh machine one of them fetches an interpreter.
  hookTimeout: 300_000,
  // They start thousands of programs. More at a time hinder each other.
  maxWorkers: Math.min(7, Math.max(1, availableParallelism() - 1)),
};

/** Small files that take long. */
const SLOW = /(?:floods|remote-host|converted-files|undo-\w+|standing-still\.browser)\.test\.ts$/;

/** Vitest begins with the largest files until it has measured them, so these would end alone. */
class SlowFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const isSlow = ({ moduleId }: TestSpecification) => SLOW.test(moduleId);
    const sorted = await super.sort(files);
    return [...sorted.filter(isSlow), ...sorted.filter((file) => !isSlow(file))];
  }
}

export default defineConfig({
  define: buildConstants(),
  test: {
    alias: { trash: fileURLToPath(new URL("src/host/files/trash.fixture.ts", import.meta.url)) },
    setupFiles: ["scripts/fresh-surroundings.ts", "scripts/patient-tests.ts"],
    sequence: { sequencer: SlowFirst },
    projects: [
      {
        extends: true,
        test: {
          ...unit,
          name: "unit",
          include: ["**/*.test.{ts,tsx}"],
          exclude: [...ignored, BROWSER, ...ALONE],
          // A process and all modules anew for each file took longer than the tests of most files.
          isolate: false,
        },
      },
      {
        extends: true,
        // Vitest takes projects by their names: this one begins, since its files take longest.
        test: { ...unit, name: "alone", include: ALONE, exclude: [BROWSER] },
      },
      {
        extends: true,
        test: {
          name: "browser",
          include: [BROWSER],
          exclude: ignored,
          // What drives a browser takes long to load.
          isolate: false,
          globalSetup: "src/desktop/testing/build-first.ts",
          testTimeout: 300_000,
          hookTimeout: 300_000,
          // Each drives a whole browser.
          maxWorkers: Math.min(4, Math.max(2, Math.floor(availableParallelism() / 2))),
          // Another number of workers needs a turn of its own.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
