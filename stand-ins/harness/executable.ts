import { createHash } from "node:crypto";
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

/** The bundle needs `require`, which Node.js may not provide for a file without an extension. */
const STANDALONE = `#!/usr/bin/env node
var require = process.getBuiltinModule("node:module").createRequire(process.execPath);`;

/**
 * Bundles the harness from its present sources into one executable file, so that tests and benches don't depend on an
 * earlier build.
 */
export async function harnessExecutable(): Promise<string> {
  const repository = repositoryRoot(fileURLToPath(import.meta.url));
  const here = join(repository, "stand-ins/harness");
  const digest = createHash("sha256").update(STANDALONE);
  for (const file of readdirSync(here, { recursive: true, encoding: "utf8" }).sort()) {
    if (file.endsWith(".ts") && !file.endsWith(".test.ts")) digest.update(readFileSync(join(here, file)));
  }
  const folder = join(repository, "node_modules/.cache/stand-ins", digest.digest("hex").slice(0, 16));
  const file = join(folder, "omp");
  if (existsSync(file)) return file;
  const { build } = await import("esbuild");
  mkdirSync(folder, { recursive: true });
  const draft = `${file}-${process.pid}`;
  await build({
    entryPoints: [join(here, "main.ts")],
    outfile: draft,
    bundle: true,
    platform: "node",
    target: "node20",
    format: "cjs",
    banner: { js: STANDALONE },
    logLevel: "warning",
  });
  chmodSync(draft, 0o755);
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
