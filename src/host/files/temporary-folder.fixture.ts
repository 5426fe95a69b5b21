import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";

/** A folder for the running test, by its real path. */
export function temporaryFolder(): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "vorq-test-")));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}

/** Like `temporaryFolder`, and the host stores its state there during the test. */
export function temporaryStore(): string {
  const folder = temporaryFolder();
  process.env.VORQ_STORE_ROOT = folder;
  onTestFinished(() => {
    delete process.env.VORQ_STORE_ROOT;
  });
  return folder;
}
