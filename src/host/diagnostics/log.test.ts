/*
 * Checks that writing a log line neither ends nor blocks the program, and that its text can't
 * steer the terminal. The first two tests work on this process's own stderr; the last needs a real
 * terminal and a separate program.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { spawn } from "@lydell/node-pty";
import { build } from "esbuild";
import { expect, test, vi } from "vitest";
import { buildConstants } from "../../../scripts/brand.mjs";
import { log } from "./log.ts";

test("a terminal that was closed doesn't end the program", () => {
  // An "error" event without a listener throws. Importing log.ts has added one.
  expect(() => process.stderr.emit("error", new Error("write EIO"))).not.toThrow();
});

test("a text from outside gives the terminal no orders", () => {
  const write = vi.spyOn(process.stderr, "write").mockReturnValue(true);
  log("mcp", "a tool named \u001b]52;c;eA==\u0007\nação");
  // The escape and bell characters are gone, which leaves "]52;c;eA==" as harmless text. The line
  // break and the accented letters stay.
  expect(write.mock.calls.join()).toMatch(/:mcp\] a tool named \]52;c;eA==\nação\n$/);
  write.mockRestore();
});

test("a terminal that was stopped with Ctrl+S doesn't stop the program", async () => {
  const folder = mkdtempSync(join(tmpdir(), "log-"));
  const program = join(folder, "program.mjs");
  const stopped = join(folder, "stopped");
  const logged = join(folder, "logged");
  const contents = `import { log } from "./src/host/diagnostics/log.ts";
    import { existsSync, writeFileSync } from "node:fs";
    console.error("ready");
    while (!existsSync(${JSON.stringify(stopped)}));
    log("test", "a line");
    writeFileSync(${JSON.stringify(logged)}, "");`;
  await build({
    stdin: { contents, resolveDir: "." },
    ...{ outfile: program, bundle: true, platform: "node", format: "esm", define: buildConstants() },
  });
  const terminal = spawn(process.execPath, [program], {});
  try {
    // The first output shows that the program has loaded and is in its loop. Only then may Ctrl+S
    // be sent, and only after that the file that lets it log.
    await new Promise((ready) => terminal.onData(ready));
    terminal.write("\x13");
    writeFileSync(stopped, "");
    await vi.waitFor(() => expect(existsSync(logged)).toBe(true), 5000);
  } finally {
    // Ctrl+Q lets the terminal go on before the program is killed.
    terminal.write("\x11");
    terminal.kill("SIGKILL");
    rmSync(folder, { recursive: true });
  }
});
