/*
 * Checks that the message for a failed start offers a fitting remedy and keeps the browser's log
 * lines out.
 */
import { expect, test } from "vitest";
import { ShellStartError } from "../shell/start-error.ts";
import { startFailureMessage } from "./start-failure.ts";

// Each case pairs a part of the Portuguese message with its error. The full disk is recognised by
// the error's text, since its kind is the same as the sandbox's.
test.each<[string, Error]>([
  [
    "/home/ana/.config",
    Object.assign(new Error("EACCES: permission denied"), { code: "EACCES", path: "/home/ana/.config" }),
  ],
  [
    "espere um pouco",
    new ShellStartError("too-slow", "Opening a window took longer than 60000 ms.\n[1:1:ERROR:x.cc(1)] Gone."),
  ],
  [
    "chromium-sandbox",
    new ShellStartError("browser-failed", "Gone.\n[1:1:ERROR:x.cc(1)] No usable sandbox!"),
  ],
  ["disco está cheio", new ShellStartError("browser-failed", "ENOSPC: no space left on device, write")],
])("whoever starts in vain reads about %s", (remedy, error) => {
  expect(startFailureMessage(error)).toContain(remedy);
  expect(startFailureMessage(error)).not.toContain("ERROR");
});
