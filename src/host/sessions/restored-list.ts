import { existsSync, readdirSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { sessionTitle } from "../../shared/prompts/prompt-text.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord, asString, type JsonRecord, parseJson, str } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import { storedTurns } from "../engine/records/turn-log.ts";
import { writeJson } from "../state/json-file.ts";
import { registryFile } from "../state/retired-registry.ts";
import { SubagentRunStore } from "../subagents/runs/records/run-store.ts";
import { forgetAttachmentOwners } from "./attachments/attachment-owners.ts";
import { formerIdsOf } from "./registry-entry.ts";
import { MAX_REGISTRY_BYTES, previousList, readRegistryFile } from "./registry-file.ts";
import { FileLineReader } from "./transcripts/line-reader.ts";
import {
  NAMED_KEY,
  SESSION_FILE_KEY,
  transcriptFolder,
  transcriptOf,
} from "./transcripts/transcript-file.ts";
import { parseLine } from "./transcripts/transcript-lines.ts";

/**
 * Adds the sessions that the stored list lacks, by their conversations: the list may be lost, or a backup may have brought
 * back an older one.
 */
export async function restoreSessionList(): Promise<void> {
  const file = registryFile();
  if (!existsSync(transcriptFolder())) return;
  const read = readRegistryFile(file);
  if (read.status === "corrupt") return;
  const isLost = read.status === "missing";
  const listed = isLost ? previousSessions(file) : asRecord(read.value);
  if (!listed) return;
  try {
    const found = await findSessions(listed, isLost);
    const sessions = { ...listed, ...Object.fromEntries(found) };
    if (Object.keys(sessions).length === 0 || (found.size === 0 && !isLost)) return;
    // If another workbench changes the list meanwhile, the next start tries it again.
    const isWritten = writeJson(file, sessions, isLost ? null : read.version, MAX_REGISTRY_BYTES);
    if (isWritten && !isLost) forgetAttachmentOwners();
  } catch (error) {
    log("sessions", "could not restore", file, errorMessage(error));
  }
}

/** The sessions of a lost list before its last change, without deleted ones. */
function previousSessions(file: string): JsonRecord {
  const read = readRegistryFile(previousList(file));
  const previous = Object.entries((read.status === "ok" && asRecord(read.value)) || {});
  return Object.fromEntries(previous.filter(([, stored]) => !isDeleted(stored)));
}

/**
 * The sessions whose conversations are missing in the list. Agents leave conversations behind, for instance when the
 * person goes back to an earlier request: as long as there is a list, only those with recorded turns count.
 */
async function findSessions(listed: JsonRecord, isLost: boolean): Promise<Map<string, JsonRecord>> {
  const sessions = new Map<string, JsonRecord>();
  const files = new Set(
    Object.values(listed).map((stored) => basename(str(asRecord(stored)?.[SESSION_FILE_KEY]))),
  );
  const names = readdirSync(transcriptFolder(), { recursive: true, encoding: "utf8" });
  const missing = names.filter((name) => name.endsWith(".jsonl") && !files.has(basename(name)));
  if (missing.length === 0) return sessions;
  const runs = new SubagentRunStore().list();
  const turns = storedTurns();
  const former = new Set(
    Object.values(listed).flatMap((stored) => formerIdsOf({ raw: asRecord(stored) ?? {} })),
  );
  const reader = new FileLineReader();
  for (const name of missing) {
    const { id, entry } = (await readConversation(join(transcriptFolder(), name), reader)) ?? {};
    if (!id || Object.hasOwn(listed, id) || sessions.has(id) || !(isLost || turns.has(id))) continue;
    if (former.has(id)) {
      // The host ended while the person went back to an earlier request, before it had removed what that replaced.
      turns.remove(id);
      continue;
    }
    const run = runs.find(({ childSessionId }) => childSessionId === id);
    const { parentSessionId, parentTurnId } = run ?? {};
    sessions.set(id, {
      ...entry,
      ...(run && { subagent: { runId: run.id, parentSessionId, parentTurnId } }),
    });
  }
  return sessions;
}

/** Whether the conversation was deleted; sessions of other harnesses have none here. */
function isDeleted(stored: unknown): boolean {
  const conversation = transcriptOf(stored);
  return conversation !== null && !existsSync(conversation);
}

/** The entry that can be rebuilt from a conversation; undefined when the file is none. */
async function readConversation(
  file: string,
  reader: FileLineReader,
): Promise<{ id: string; entry: JsonRecord } | undefined> {
  let header: JsonRecord | undefined;
  let request = "";
  try {
    await reader.read(file, (bytes, start, end) => {
      const line = bytes.toString("utf8", start, end);
      header ??= asRecord(parseJson(line)) ?? {};
      const message = parseLine(line);
      if (message?.role === "user") request = message.text;
      return request === "";
    });
    const [id, cwd] = [asString(header?.id), asString(header?.cwd)];
    if (header?.type !== "session" || !id || !cwd) return undefined;
    const { birthtimeMs: createdAt, mtimeMs: updatedAt } = statSync(file);
    const entry = {
      ...{ cwd, title: sessionTitle(request), createdAt, updatedAt },
      [SESSION_FILE_KEY]: file,
      // Prevents automatic naming: it would send text to the gateway, and the session may have used another
      // provider's model.
      [NAMED_KEY]: true,
    };
    return { id, entry };
  } catch (error) {
    log("sessions", "could not read", file, errorMessage(error));
    return undefined;
  }
}
