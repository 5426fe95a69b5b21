import { availableParallelism } from "node:os";
import { fileURLToPath } from "node:url";
import { defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";
import { buildConstants } from "./scripts/brand.mjs";

const ignored = ["**/node_modules/**", "dist/**"];
const BROWSER = "**/*.browser.test.ts";
/** What is tested here uses neither files nor programs, and each test undoes what it changes for the others. */
const SELF_CONTAINED = "{gateway-client,src/{document-viewer,page,page-bridge,shared}}/**/*.test.{ts,tsx}";

const unit = {
  testTimeout: 300_000,
  // On a fresh machine one of them fetches an interpreter.
  hookTimeout: 300_000,
  // They start thousands of programs. More at a time hinder each other, and take longer altogether.
  maxWorkers: Math.min(4, Math.max(1, availableParallelism() - 1)),
};

/** Vitest begins with the largest files until it has measured them. This one is small and slow, and would end alone. */
class SlowFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const isSlow = ({ moduleId }: TestSpecification) => moduleId.includes("standing-still");
    const sorted = await super.sort(files);
    return [...sorted.filter(isSlow), ...sorted.filter((file) => !isSlow(file))];
  }
}

export default defineConfig({
  define: buildConstants(),
  test: {
    setupFiles: "scripts/patient-tests.ts",
    alias: { trash: fileURLToPath(new URL("src/host/files/trash.fixture.ts", import.meta.url)) },
    sequence: { sequencer: SlowFirst },
    projects: [
      {
        extends: true,
        test: {
          ...unit,
          name: "unit",
          include: ["**/*.test.{ts,tsx}"],
          exclude: [...ignored, BROWSER, SELF_CONTAINED],
        },
      },
      {
        extends: true,
        test: {
          ...unit,
          name: "unit-together",
          include: [SELF_CONTAINED],
          exclude: [...ignored, BROWSER],
          // Loading the modules anew for each file took four times as long as the tests.
          isolate: false,
        },
      },
      {
        extends: true,
        test: {
          name: "browser",
          include: [BROWSER],
          exclude: ignored,
          globalSetup: "src/desktop/testing/build-first.ts",
          testTimeout: 300_000,
          hookTimeout: 300_000,
          maxWorkers: 3,
          // Another number of workers needs a turn of its own.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
