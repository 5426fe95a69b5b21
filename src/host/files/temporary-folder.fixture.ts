import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";

/** A folder of its own for the test under way, by its real path. */
export function temporaryFolder(): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "vorq-test-")));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}

/** The same, where the host keeps its state meanwhile. */
export function temporaryStore(): string {
  const folder = temporaryFolder();
  process.env.VORQ_STORE_ROOT = folder;
  onTestFinished(() => {
    delete process.env.VORQ_STORE_ROOT;
  });
  return folder;
}
