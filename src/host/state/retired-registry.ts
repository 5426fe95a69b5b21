import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import { readJsonResult, writeJson } from "./json-file.ts";
import { storeRoot } from "./state-directory.ts";

/** The file with the list of sessions. The first call moves the sessions from the old file to it. */
export function registryFile(): string {
  const root = storeRoot();
  const current = join(root, "sessions.json");
  const retired = join(root, "opencode-sessions.json");
  if (!existsSync(current) && existsSync(retired)) {
    try {
      takeOver(retired, current);
    } catch (error) {
      log("store", "falha ao migrar o registro de sessões:", errorMessage(error));
    }
  }
  return current;
}

function takeOver(retired: string, current: string): void {
  const read = readJsonResult(retired);
  if (read.status === "corrupt") throw new Error(read.error);
  if (read.status === "missing") return;
  const sessions = Object.entries(asRecord(read.value) ?? {}).flatMap(([id, value]) => {
    const { harness, ...session } = asRecord(value) ?? {};
    return harness === "omp" ? [[id, session] as const] : [];
  });
  // Another process may have done this already and changed the new file since, which must not be replaced.
  if (writeJson(current, Object.fromEntries(sessions), null)) rmSync(retired, { force: true });
}
