// Most test files share a process with others. Each begins with the surroundings that the first one found.
import { vi } from "vitest";
import { setLogSink } from "../src/host/diagnostics/log.ts";
import { setLanguage } from "../src/shared/language/ui-language.ts";

const FIRST = Symbol.for("tests.first-surroundings");
const kept = globalThis as { [FIRST]?: Record<string, string | undefined> };

vi.unstubAllEnvs();
vi.unstubAllGlobals();
vi.useRealTimers();
vi.restoreAllMocks();
setLanguage(undefined);
setLogSink();

kept[FIRST] ??= { ...process.env };
const first = kept[FIRST];
for (const name of Object.keys(process.env)) {
  // Vitest numbers its processes and tasks there.
  if (!name.startsWith("VITEST") && !(name in first)) delete process.env[name];
}
for (const [name, value] of Object.entries(first)) {
  if (!name.startsWith("VITEST") && process.env[name] !== value) process.env[name] = value;
}
