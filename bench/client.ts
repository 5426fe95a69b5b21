/*
 * Measures the generated gateway client in three ways: the time to import all of it, the cost of
 * converting a large response and the size of a bundle with two operations. Import and size both
 * go through bundle, which has esbuild pack a few lines of source in memory. The response is built
 * by longResponse and compared with JSON.parse on the same text.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { build } from "esbuild";
import { ResponseObject } from "../gateway-client/models/components/responses.ts";
import { type Figure, medianTime } from "./figure.ts";

const ROUNDS = 15;

export const figures: Figure[] = [
  { name: "client.import-ms", goal: "<=100", measure: importTime },
  { name: "client.response", goal: "<=1", measure: responseCost },
  { name: "client.bundle-kb", goal: "<=25", measure: bundleSize },
];

/** Importing the whole client in a fresh process; the best of several, since the rest is the machine's noise. */
async function importTime(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "client-bench-"));
  try {
    const file = join(folder, "client.mjs");
    writeFileSync(file, await bundle('export * from "./gateway-client/index.ts";'));
    // The clock runs inside the child, so starting Node is not counted. The path becomes a file
    // URL because import() does not take Windows paths, and JSON.stringify turns it into a quoted
    // literal.
    const script = `const start = performance.now(); await import(${JSON.stringify(pathToFileURL(file).href)}); console.log(performance.now() - start);`;
    const time = () =>
      Number(execFileSync(process.execPath, ["--input-type=module", "-e", script], { encoding: "utf8" }));
    // Each run is a new process, since a second import in the same one would come from the module
    // cache.
    return Math.min(...Array.from({ length: ROUNDS }, time));
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** Converting a Responses object of 1 MB, against parsing its text. */
async function responseCost(): Promise<number> {
  const text = JSON.stringify(longResponse());
  const wire: unknown = JSON.parse(text);
  const parse = await medianTime(ROUNDS, () => JSON.parse(text));
  const convert = await medianTime(ROUNDS, () => {
    // A refusal could end early and look fast, so it stops the benchmark instead of being timed.
    if (!ResponseObject.read(wire).ok) throw new Error("The response was refused.");
  });
  return convert / parse;
}

/** What two operations weigh in the bundle of a program that uses no others. */
async function bundleSize(): Promise<number> {
  const source = ["analyticsCapture", "llmSkillsList"].map(
    (name) => `export * from "./gateway-client/funcs/${name}.ts";`,
  );
  // Counts minified, uncompressed bytes, with 1000 to a kB: 24,000 bytes give 24.
  return (await bundle(source.join("\n"))).byteLength / 1000;
}

/**
 * Paths in the source are resolved from the working directory, so the benchmark has to be started
 * in the folder that holds gateway-client. For the node platform, built-in modules stay imports
 * and add no weight.
 */
async function bundle(contents: string): Promise<Uint8Array> {
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: process.cwd(), loader: "ts" },
    bundle: true,
    minify: true,
    format: "esm",
    platform: "node",
    write: false,
  });
  return outputFiles[0]?.contents ?? new Uint8Array();
}

function longResponse() {
  // The sentence has 45 characters, so each item carries 360 and all 1800 together 648,000, before
  // field names and ids.
  const text = "The quick brown fox jumps over the lazy dog. ".repeat(8);
  // Even indexes become messages and odd ones function calls, 900 of each, so the converter keeps
  // switching between two shapes. A call's arguments are JSON inside a string, whose quotes are
  // escaped once more.
  const output = Array.from({ length: 1800 }, (_, index) =>
    index % 2 === 0
      ? {
          type: "message",
          id: `m${index}`,
          role: "assistant",
          status: "completed",
          content: [{ type: "output_text", text, annotations: [] }],
        }
      : {
          type: "function_call",
          id: `f${index}`,
          call_id: `c${index}`,
          name: "read",
          arguments: JSON.stringify({ text }),
          status: "completed",
        },
  );
  const details = {
    input_tokens_details: { cached_tokens: 0 },
    output_tokens_details: { reasoning_tokens: 0 },
  };
  // Empty fields are written as null because JSON.stringify would drop undefined ones, and the
  // converter would never meet them.
  return {
    id: "r",
    object: "response",
    created_at: 1,
    completed_at: 2,
    status: "completed",
    error: null,
    incomplete_details: null,
    background: false,
    instructions: null,
    max_output_tokens: null,
    max_tool_calls: null,
    metadata: {},
    model: "m",
    output,
    parallel_tool_calls: true,
    previous_response_id: null,
    store: false,
    text: { format: { type: "text" } },
    tool_choice: "auto",
    tools: [],
    truncation: "disabled",
    user: null,
    usage: { input_tokens: 1, output_tokens: 1, total_tokens: 2, ...details },
  };
}
