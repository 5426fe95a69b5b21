import { inspect } from "node:util";
import { shortName } from "../../shared/brand/brand-record.ts";
import { slugify } from "../../shared/text/slug.ts";
import { withoutUnsafe } from "../../shared/text/unsafe-text.ts";

type LogSink = (scope: string, ...parts: unknown[]) => void;

let sink: LogSink = writeToConsole;

// The terminal in which the program was started may be gone. Without a listener the next line would end the program.
process.stderr.on("error", () => {});
// Ctrl+S stops a terminal. Node.js would wait for it at the next line, and all windows and agents with it.
if (process.stderr.isTTY) {
  (process.stderr as { _handle?: { setBlocking?(wait: boolean): void } })._handle?.setBlocking?.(false);
}

/** The diagnostic log for all host code. Never pass it a settings record or a credential. */
export function log(scope: string, ...parts: unknown[]): void {
  sink(scope, ...parts);
}

export function setLogSink(replacement: LogSink = writeToConsole): void {
  sink = replacement;
}

function writeToConsole(scope: string, ...parts: unknown[]): void {
  const prefix = slugify(shortName().toLowerCase()) || "agent";
  const texts = parts.map((part) => (typeof part === "string" ? part : inspect(part)));
  // Much of it comes from servers, and a terminal would obey: some let a text fill the clipboard.
  process.stderr.write(`${withoutUnsafe([`[${prefix}:${scope}]`, ...texts].join(" "))}\n`);
}
