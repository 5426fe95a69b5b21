// Starts the practice gateway and says where the practice harness lies: [--port N] [--log].
// With --log both tell what they do, one line an event.
import { copyFileSync, mkdirSync, mkdtempSync, openSync, readSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { importTypeScript } from "./run.mjs";
import { root, setUp } from "./setup.mjs";

setUp();
const harness = await placeHarness();
await importTypeScript(join(root, "stand-ins/gateway/main.ts"));
console.log(`harness at ${harness}

To use them, start the workbench with
  VORQ_HARNESS_BIN="${harness}"${process.argv.includes("--log") ? ` STANDIN_LINES="${followHarness()}"` : ""}
and sign in, or enter the gateway's address above in the settings with the key "practice".`);

/** The harness where the build puts it too, made from the present sources. */
async function placeHarness() {
  const { harnessExecutable } = await importTypeScript(join(root, "stand-ins/harness/executable.ts"));
  const file = join(root, "dist/stand-ins/omp");
  mkdirSync(join(root, "dist/stand-ins"), { recursive: true });
  // A harness that is running keeps its file.
  copyFileSync(await harnessExecutable(), `${file}.new`);
  renameSync(`${file}.new`, file);
  return file;
}

/** Prints the lines that every harness writes into a common file, and removes the file at the end. */
function followHarness() {
  const folder = mkdtempSync(join(tmpdir(), "stand-ins-"));
  const file = join(folder, "harness.log");
  const lines = openSync(file, "a+", 0o600);
  const chunk = Buffer.alloc(64 * 1024);
  setInterval(() => {
    for (let size = readSync(lines, chunk); size > 0; size = readSync(lines, chunk)) {
      process.stdout.write(chunk.subarray(0, size));
    }
  }, 200);
  process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
  return file;
}
