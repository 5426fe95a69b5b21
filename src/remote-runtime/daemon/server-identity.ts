/*
 * Keeps one random id per directory in server.json, which is read when it exists and otherwise
 * created.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { readJsonResult, withJsonFileLock, writeJson } from "../../host/state/json-file.ts";
import { ensureDir } from "../../host/state/state-directory.ts";
import { asRecord, str } from "../../shared/text/json-values.ts";

/** The host's identity, the same for all its folders. Created when it is first needed. */
export function readServerIdentity(directory: string): string {
  const file = join(ensureDir(directory), "server.json");
  // Looking and creating happen under one lock, so two daemons that start together get the same
  // id.
  return withJsonFileLock(file, () => {
    const read = readJsonResult(file);
    // Only a missing file leads to a new id. An unreadable or malformed one throws, since a fresh
    // id would silently change the host's identity.
    if (read.status !== "missing") {
      const serverId = read.status === "ok" ? str(asRecord(read.value)?.serverId) : "";
      if (/^[0-9a-f-]{36}$/.test(serverId)) return serverId;
      throw new Error(
        "The remote server identity is damaged. Restore its identity file before reconnecting.",
      );
    }
    const serverId = randomUUID();
    if (!writeJson(file, { serverId })) throw new Error("Could not persist the remote server identity.");
    return serverId;
  });
}
