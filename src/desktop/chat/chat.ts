/*
 * Builds the chat subsystem: a table of request handlers over one conversation store and one
 * service, and a disposer. Fields of a request arrive untyped, so they are coerced before use, and
 * new pictures pass through readUploads. The service handles the changes to conversations and
 * reports its events through tell, while listing and searching go straight to the store. Search
 * gives searchSessions the log files, with a check that leaves out messages removed since.
 */
import { join } from "node:path";
import { desktopChatAnalyticsSink } from "../../host/analytics/desktop-analytics.ts";
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import type { TranscriptSource } from "../../host/sessions/transcripts/transcript-file.ts";
import { searchSessions } from "../../host/sessions/transcripts/transcript-search.ts";
import { writeFailure } from "../../host/state/state-directory.ts";
import { type ChatImageUpload, MAX_CHAT_IMAGES, UNSENT_IMAGES } from "../../shared/chat/chat.ts";
import { t } from "../../shared/language/ui-language.ts";
import { isImageMime } from "../../shared/prompts/media-types.ts";
import { asArray, asNumber, asRecord, str } from "../../shared/text/json-values.ts";
import type { Desktop } from "../desktop.ts";
import { storedImage } from "../requests/stored-image.ts";
import { loadImage, removeImages, saveImages } from "./chat-images.ts";
import { ChatService } from "./chat-service.ts";
import { Conversations } from "./conversations.ts";
import { conversationsFolder, LOG_SUFFIX } from "./conversations-folder.ts";

/**
 * Used when a search request gives no number as its limit.
 */
const SEARCH_LIMIT = 8;

/** Conversations with a model alone: no agent, no tools, no folder. */
export function chat({ shell, tell, analytics }: Pick<Desktop, "shell" | "tell" | "analytics">): Subsystem {
  // The service, the list and the search share this instance, and so its index of summaries.
  const conversations = new Conversations();
  const service = new ChatService(
    conversations,
    (event) => tell({ kind: "chat", event }),
    desktopChatAnalyticsSink(analytics),
  );
  const stopPower = shell.onPower((event) => {
    // Connections opened before the computer slept may be dead after it wakes, so only this event
    // matters here.
    if (event === "resume") service.checkConnections();
  });
  return {
    requests: {
      "app/chat/list": () => ({ conversations: conversations.list() }),
      "app/chat/load": ({ id }) => service.load(str(id)),
      "app/chat/create": () => ({ conversation: service.create() }),
      "app/chat/delete": ({ id }) => {
        service.delete(str(id));
        return {};
      },
      "app/chat/rename": ({ id, title }) => {
        service.rename(str(id), str(title));
        return {};
      },
      "app/chat/send": ({ id, text, model, attachments }) => {
        const images = readUploads(attachments);
        // The service may return nothing; the page then gets an empty object.
        return service.send(str(id), { text: str(text), model: str(model), images }) ?? {};
      },
      "app/chat/edit": ({ id, messageId, text, model, later }) =>
        service.edit(str(id), str(messageId), str(text), str(model), asArray(later) ?? []) ?? {},
      "app/chat/stop": ({ id }) => {
        service.stop(str(id));
        return {};
      },
      "app/chat/retry": ({ id, model }) => service.retry(str(id), str(model)) ?? {},
      "app/chat/attachment": ({ id, file }, page) => storedImage(page, loadImage(str(id), str(file))),
      "app/chat/keep": ({ images, forgotten }) => {
        // Removal comes before saving, so a save that fails does not bring the forgotten pictures
        // back.
        removeImages(
          UNSENT_IMAGES,
          (asArray(forgotten) ?? []).map((file) => ({ file: str(file) })),
        );
        // A failed save is thrown, so that the page does not take these pictures for kept.
        if (saveImages(UNSENT_IMAGES, readUploads(images))) return {};
        throw writeFailure(t("Não foi possível salvar imagens.", "Pictures could not be saved."));
      },
      "app/chat/search": async ({ query, limit, deep }) => ({
        results: await searchSessions(sourcesOf(conversations), str(query), {
          limit: Math.trunc(asNumber(limit) ?? SEARCH_LIMIT),
          deep: deep === true,
        }),
      }),
    },
    dispose() {
      // The subscription ends first, so that no resume event reaches a service already disposed
      // of.
      stopPower();
      service.dispose();
    },
  };
}

function sourcesOf(conversations: Conversations): TranscriptSource[] {
  // Once, since it looks at the disk and there may be thousands of conversations.
  const folder = conversationsFolder();
  return conversations.list().map(({ id, title, updatedAt }) => {
    // The log also contains messages removed by edits, so matches are compared with the present ones. It is only read
    // when a conversation seems to contain the text.
    let present: Set<string> | undefined;
    const holds = (messageId: string) => {
      // Read at the first call and kept for the rest of this search. After messages a and b and a
      // truncate from b, the log still has the text of b, but the set holds only a. If the log
      // cannot be read, the set is empty and no match counts.
      present ??= new Set(conversations.read(id)?.messages.map((message) => message.id));
      return present.has(messageId);
    };
    // The id came from the log's file name without its suffix, so adding the suffix gives that
    // name again.
    return { sessionId: id, title, cwd: "", file: join(folder, id + LOG_SUFFIX), updatedAt, holds };
  });
}

function readUploads(value: unknown): ChatImageUpload[] {
  // The limit applies before the checks, so an invalid entry among the first ones uses up a place.
  // Invalid entries are dropped without failing the request.
  return (asArray(value) ?? []).slice(0, MAX_CHAT_IMAGES).flatMap((entry) => {
    const record = asRecord(entry);
    const [id, mime, dataBase64] = [str(record?.id), str(record?.mime), str(record?.dataBase64)];
    // The id may hold only lower-case letters, digits and hyphens, so it cannot contain a path
    // separator or a dot. "a1-b" passes, while "abc" is too short.
    if (!/^[a-z0-9-]{4,64}$/.test(id) || !isImageMime(mime) || dataBase64 === "") return [];
    return { id, mime, dataBase64, width: pixels(record?.width), height: pixels(record?.height) };
  });
}

/**
 * 12.9 becomes 12; a negative or missing size becomes 0.
 */
const pixels = (value: unknown) => Math.max(0, Math.trunc(asNumber(value) ?? 0));
