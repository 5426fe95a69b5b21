import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { asRecord, str } from "../../shared/text/json-values.ts";
import { readJsonResult, withJsonFileLock, writeJson } from "../state/json-file.ts";
import { storeRoot } from "../state/state-directory.ts";

const SESSION_IDLE_MS = 30 * 60_000;
const SESSION_MAX_MS = 24 * 60 * 60_000;
const LATEST_UUID_TIME = 2 ** 48 - 1;
const UUID_V7 = /^[0-9a-f]{8}-[0-9a-f]{4}-7[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** An id that sorts by the time at which it was made. */
export function analyticsUuidV7(now = Date.now(), bytes: Uint8Array = randomBytes(16)): string {
  if (bytes.length < 16) throw new Error("UUIDv7 requires 16 random bytes.");
  const id = Buffer.from(bytes.subarray(0, 16));
  id.writeUIntBE(Number.isInteger(now) && now >= 0 && now <= LATEST_UUID_TIME ? now : Date.now(), 0, 6);
  id.writeUInt8((id.readUInt8(6) & 0x0f) | 0x70, 6);
  id.writeUInt8((id.readUInt8(8) & 0x3f) | 0x80, 8);
  return id.toString("hex").replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}

/** Identifies the installation while no account is signed in. A file with another content is left alone. */
export function analyticsInstallationId(file = join(storeRoot(), "analytics.json")): string {
  // The file is written once and never changed, so reading it needs no lock.
  return (
    storedInstallationId(file) ??
    withJsonFileLock(file, () => {
      const stored = storedInstallationId(file);
      if (stored !== undefined) return stored;
      const installationId = analyticsUuidV7();
      writeJson(file, { installationId }, null);
      return installationId;
    })
  );
}

/** Undefined while there is no file. */
function storedInstallationId(file: string): string | undefined {
  const read = readJsonResult(file);
  if (read.status === "missing") return undefined;
  const stored = read.status === "ok" ? str(asRecord(read.value)?.installationId) : "";
  return UUID_V7.test(stored) ? stored : analyticsUuidV7();
}

/** Groups what happens in one sitting: a new id after half an hour without activity, and after a day at the latest. */
export class AnalyticsSession {
  #id = "";
  #startedAt = 0;
  #lastActivityAt = 0;

  /** The session's id now. Asking for it counts as activity. */
  current(now: number): string {
    const isOver =
      this.#id === "" ||
      now - this.#lastActivityAt >= SESSION_IDLE_MS ||
      now - this.#startedAt >= SESSION_MAX_MS ||
      now < this.#lastActivityAt;
    if (isOver) {
      this.#id = analyticsUuidV7(now);
      this.#startedAt = now;
    }
    this.#lastActivityAt = now;
    return this.#id;
  }

  reset(): void {
    this.#id = "";
  }
}
