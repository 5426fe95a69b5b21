// Runs a TypeScript program of this repository: `node scripts/run.mjs FILE [its arguments]`.
import { mkdirSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { buildConstants } from "./brand.mjs";
import { root } from "./setup.mjs";

/** Bundles `file` beside the installed packages and imports what came out. */
export async function importTypeScript(file) {
  const { build } = await import("esbuild");
  const folder = join(root, "node_modules/.cache/run");
  mkdirSync(folder, { recursive: true });
  const outfile = join(folder, `${basename(file).replace(/\W/g, "-")}-${process.pid}.mjs`);
  await build({
    entryPoints: [resolve(file)],
    outfile,
    bundle: true,
    platform: "node",
    target: "node20",
    format: "esm",
    packages: "external",
    sourcemap: "inline",
    define: buildConstants(),
    logLevel: "warning",
  });
  return import(pathToFileURL(outfile).href);
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  const [file = "", ...words] = process.argv.slice(2);
  process.argv = [process.argv[0] ?? "node", resolve(file), ...words];
  await importTypeScript(file);
}
