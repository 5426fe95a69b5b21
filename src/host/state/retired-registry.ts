import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import { readJsonResult, writeJson } from "./json-file.ts";
import { storeRoot } from "./state-directory.ts";

/** The file of the session registry. Its first use takes over the sessions of an earlier version's file. */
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
  // Another process may have taken it over and gone on since: its file must not be replaced.
  if (writeJson(current, Object.fromEntries(sessions), null)) rmSync(retired, { force: true });
}
