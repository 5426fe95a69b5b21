import { existsSync, readdirSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { sessionTitle } from "../../shared/prompts/prompt-text.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord, asString, type JsonRecord, parseJson } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import { writeJson } from "../state/json-file.ts";
import { registryFile } from "../state/retired-registry.ts";
import { SubagentRunStore } from "../subagents/runs/records/run-store.ts";
import { MAX_REGISTRY_BYTES, previousList, readRegistryFile } from "./registry-file.ts";
import { FileLineReader } from "./transcripts/line-reader.ts";
import {
  NAMED_KEY,
  SESSION_FILE_KEY,
  transcriptFolder,
  transcriptOf,
} from "./transcripts/transcript-file.ts";
import { parseLine } from "./transcripts/transcript-lines.ts";

/** Rebuilds a lost list of sessions from its previous version and from all conversations that are missing in it. */
export async function restoreSessionList(): Promise<void> {
  const file = registryFile();
  if (existsSync(file) || !existsSync(transcriptFolder())) return;
  try {
    const sessions = await findSessions(file, transcriptFolder());
    if (sessions.size > 0) writeJson(file, Object.fromEntries(sessions), null, MAX_REGISTRY_BYTES);
  } catch (error) {
    log("sessions", "could not restore", file, errorMessage(error));
  }
}

async function findSessions(file: string, folder: string): Promise<Map<string, unknown>> {
  const read = readRegistryFile(previousList(file));
  const previous = Object.entries((read.status === "ok" && asRecord(read.value)) || {});
  const sessions = new Map<string, unknown>(previous.filter(([, stored]) => !isDeleted(stored)));
  const listed = new Set([...sessions.values()].map((stored) => basename(transcriptOf(stored) ?? "")));
  const runs = new SubagentRunStore().list();
  const reader = new FileLineReader();
  for (const name of readdirSync(folder, { recursive: true, encoding: "utf8" })) {
    if (!name.endsWith(".jsonl") || listed.has(basename(name))) continue;
    const { id, entry } = (await readConversation(join(folder, name), reader)) ?? {};
    if (!id || sessions.has(id)) continue;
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
