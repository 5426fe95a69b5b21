/*
 * Keeps each conversation as a log file named after its id. Reading folds the whole log, while
 * listing compares file sizes and times with an index and reads only the logs that changed. An
 * append passes its lines on to that index, which spares the next list a read. An invalid id has
 * no path, so it counts as a conversation that does not exist.
 */
import { readdirSync, readFileSync, rmSync, type Stats, statSync } from "node:fs";
import { join } from "node:path";
import { log } from "../../host/diagnostics/log.ts";
import { appendLines } from "../../host/files/log-file.ts";
import { forgetPrompts } from "../../host/sessions/transcripts/prompt-index.ts";
import type { ChatConversation, ChatConversationMeta } from "../../shared/chat/chat.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { ConversationIndex } from "./conversation-index.ts";
import { encodeLines, foldLog, type LogLine } from "./conversation-log.ts";
import { conversationsFolder, imageFolder, LOG_SUFFIX, logFile } from "./conversations-folder.ts";

/** The conversations in chat mode. Each has a log to which lines are only added. */
export class Conversations {
  readonly #index = new ConversationIndex();

  /** The latest first. */
  list(): ChatConversationMeta[] {
    const folder = conversationsFolder();
    const logs = new Map<string, Stats>();
    for (const name of readdirSync(folder)) {
      if (!name.endsWith(LOG_SUFFIX) || name.startsWith(".")) continue;
      // Undefined when the log was removed after the folder was read.
      const stats = examine(join(folder, name));
      if (stats) logs.set(name.slice(0, -LOG_SUFFIX.length), stats);
    }
    const conversations = this.#index.list(logs, (id) => this.read(id));
    return conversations.sort((left, right) => right.updatedAt - left.updatedAt);
  }

  exists(id: string): boolean {
    const file = logFile(id);
    return file !== undefined && examine(file) !== undefined;
  }

  read(id: string): ChatConversation | undefined {
    const file = logFile(id);
    if (!file || !this.exists(id)) return undefined;
    try {
      return foldLog(id, readFileSync(file, "utf8"));
    } catch (error) {
      log("chat", "could not read", file, errorMessage(error));
      return undefined;
    }
  }

  /** Adds all lines to the log, or none and answers false. Only a "created" line can begin a log. */
  append(id: string, ...lines: LogLine[]): boolean {
    const file = logFile(id);
    // Without this check, a late piece of an answer would bring a removed conversation's log back.
    if (!file || (lines[0]?.type !== "created" && !this.exists(id))) return false;
    try {
      const { before, after } = appendLines(file, encodeLines(lines));
      // The index applies the lines only if its entry matches the state before this write;
      // otherwise the next list reads the log.
      this.#index.note(id, lines, before, after);
      return true;
    } catch (error) {
      log("chat", "could not write", file, errorMessage(error));
      return false;
    }
  }

  remove(id: string): void {
    const file = logFile(id);
    for (const path of [file, imageFolder(id)]) {
      // With force, a missing log or image folder is no error. The index drops its entry at the
      // next list.
      if (path) rmSync(path, { force: true, recursive: true });
    }
    if (file) forgetPrompts(file);
  }
}

const examine = (file: string) => statSync(file, { throwIfNoEntry: false });
