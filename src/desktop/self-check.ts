import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { Bridge } from "../host/bridge/bridge.ts";
import { assertRegistryReadable } from "../host/sessions/registry-store.ts";
import { getDesktopSettings } from "../host/settings/desktop-settings.ts";
import { findBrowser } from "../shell/engine/browser-process.ts";

const VERSION_LIMIT_MS = 10_000;

/** Proves without a window that the host loads and answers. Says so on the standard streams and in the exit code. */
export async function selfCheck(): Promise<void> {
  const bridge = new Bridge(() => undefined);
  try {
    console.log(`[self-check] browser: ${await browserVersion()}`);
    // Throws when settings or sessions can't be read: the application would begin without them.
    getDesktopSettings();
    assertRegistryReadable();
    for (const method of ["settings/get", "sessions/list"]) {
      console.log(`[self-check] ${method}:`, JSON.stringify(await bridge.handle(method, {}, {})));
    }
    console.log("[self-check] ok");
  } catch (error) {
    console.error("[self-check] failed:", error);
    process.exitCode = 1;
  } finally {
    await bridge.dispose();
  }
}

async function browserVersion(): Promise<string> {
  const program = findBrowser(process.env);
  if (!program) return "unavailable";
  const asked = promisify(execFile)(program, ["--version"], { timeout: VERSION_LIMIT_MS });
  return asked.then(
    ({ stdout }) => stdout.trim(),
    () => "unavailable",
  );
}
