import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { repositoryRoot } from "../harness/executable.ts";

/** Writes the practice connector into a folder as a program for Node.js; returns its file. */
export async function placeTaskProgram(folder: string): Promise<string> {
  const outfile = join(folder, "tasks.cjs");
  await build({
    entryPoints: [join(repositoryRoot(fileURLToPath(import.meta.url)), "stand-ins/connectors/main.ts")],
    ...{ outfile, bundle: true, platform: "node", target: "node20", format: "cjs", logLevel: "warning" },
  });
  return outfile;
}
