import { availableParallelism } from "node:os";
import { defineConfig } from "vitest/config";
import { buildConstants } from "./scripts/brand.mjs";

const ignored = ["**/node_modules/**", "dist/**"];

export default defineConfig({
  define: buildConstants(),
  test: {
    setupFiles: "scripts/patient-tests.ts",
    expect: { poll: { timeout: 40_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: "unit",
          include: ["**/*.test.ts", "**/*.test.tsx"],
          exclude: [...ignored, "**/*.browser.test.ts"],
          testTimeout: 120_000,
          // On a fresh machine one of them fetches an interpreter.
          hookTimeout: 120_000,
          // They start thousands of programs. More at a time hinder each other, and take longer altogether.
          maxWorkers: Math.min(4, Math.max(1, availableParallelism() - 1)),
        },
      },
      {
        extends: true,
        test: {
          name: "browser",
          include: ["**/*.browser.test.ts"],
          exclude: ignored,
          globalSetup: "src/desktop/testing/build-first.ts",
          testTimeout: 120_000,
          hookTimeout: 120_000,
          maxWorkers: 3,
          // Another number of workers needs a turn of its own.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
