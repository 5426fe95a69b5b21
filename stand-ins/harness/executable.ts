import { createHash } from "node:crypto";
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

/** As in the build: without an extension, the folder decides whether Node.js gives a file its `require`. */
const STANDALONE = `#!/usr/bin/env node
var require = process.getBuiltinModule("node:module").createRequire(process.execPath);`;

/**
 * The harness as one executable file, made from its present sources: for tests and benches, which must not
 * depend on when the workbench was last built.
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
  // Test files run side by side: each sees no file or a whole one.
  renameSync(draft, file);
  return file;
}

/** This module may itself run out of a bundle, which lies deeper in the repository than its source. */
export function repositoryRoot(below: string): string {
  const folder = dirname(below);
  if (existsSync(join(folder, "stand-ins/harness/main.ts"))) return folder;
  if (folder === below) throw new Error("The stand-ins can only be built inside their repository.");
  return repositoryRoot(folder);
}
