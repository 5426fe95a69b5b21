import { createHash } from "node:crypto";
import { existsSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

/** The bundle needs `require`, which Node.js may not provide for a file without an extension. */
const STANDALONE = `#!/usr/bin/env node
var require = process.getBuiltinModule("node:module").createRequire(process.execPath);`;

let built: Promise<string> | undefined;

/**
 * Bundles the harness from its present sources into one executable file, so that tests and benches don't depend on an
 * earlier build.
 */
export function harnessExecutable(): Promise<string> {
  built ??= buildHarness();
  return built;
}

async function buildHarness(): Promise<string> {
  const repository = repositoryRoot(fileURLToPath(import.meta.url));
  const { build } = await import("esbuild");
  const { outputFiles } = await build({
    entryPoints: [join(repository, "stand-ins/harness/main.ts")],
    // Else the text would name the sources relative to where this runs.
    absWorkingDir: repository,
    write: false,
    bundle: true,
    platform: "node",
    target: "node20",
    format: "cjs",
    banner: { js: STANDALONE },
    logLevel: "warning",
  });
  const bundle = outputFiles[0]?.contents ?? "";
  // The name contains the hash of the bundle, which also changes with the sources that it shares with the workbench.
  const digest = createHash("sha256").update(bundle).digest("hex").slice(0, 16);
  const folder = join(repository, "node_modules/.cache/stand-ins", digest);
  const file = join(folder, "omp");
  if (existsSync(file)) return file;
  mkdirSync(folder, { recursive: true });
  const draft = `${file}-${process.pid}`;
  writeFileSync(draft, bundle, { mode: 0o755 });
  // Test files run in parallel, so the file must appear complete.
  renameSync(draft, file);
  return file;
}

/** The repository's folder. This module may run from a bundle that lies deeper in the repository than its source. */
export function repositoryRoot(below: string): string {
  const folder = dirname(below);
  if (existsSync(join(folder, "stand-ins/harness/main.ts"))) return folder;
  if (folder === below) throw new Error("The stand-ins can only be built inside their repository.");
  return repositoryRoot(folder);
}
