import type { BridgeServices } from "../../host/bridge/bridge-services.ts";
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { log } from "../../host/diagnostics/log.ts";
import { readSessionNames } from "../../host/sessions/kept/session-names.ts";
import type { SessionRegistryEntry } from "../../host/sessions/registry-entry.ts";
import { getEntry, saveRegistry } from "../../host/sessions/registry-store.ts";
import { FileLineReader } from "../../host/sessions/transcripts/line-reader.ts";
import { transcriptOf } from "../../host/sessions/transcripts/transcript-file.ts";
import { parseLine } from "../../host/sessions/transcripts/transcript-lines.ts";
import { isCustomModel } from "../../shared/models/harness-provider.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { generateTitle } from "./title.ts";

/** The key of a session's stored entry that says that it was named here, once and for good. */
const NAMED_KEY = "vorqAutoTitled";
/** What a session without a prompt is called, in both languages. */
const UNTITLED = ["", "Sessão sem título", "Untitled session"];

/** Gives each new session a short name after its first finished turn. */
export function sessionTitles(host: Pick<BridgeServices, "sessionsChanged">): Subsystem {
  return {
    hear(push) {
      if (push.kind !== "agent-event" || push.event.type !== "status" || push.event.status !== "done") return;
      void nameSession(push.key).then((named) => named && host.sessionsChanged());
    },
  };
}

/** Whether it gave the session a name. Never fails. */
async function nameSession(sessionId: string): Promise<boolean> {
  try {
    const entry = nameless(sessionId);
    if (!entry) return false;
    const message = (await firstRequest(entry)) || entry.title.trim();
    if (UNTITLED.includes(message)) return false;
    const title = await generateTitle(message);
    // Meanwhile the person may have named or deleted it.
    const current = title && nameless(sessionId);
    if (!current) return false;
    return saveRegistry({ [sessionId]: { ...current, title, raw: { ...current.raw, [NAMED_KEY]: true } } });
  } catch (error) {
    log("titles", "could not name the session:", errorMessage(error));
    return false;
  }
}

/** The entry of a session that still wants a name. */
function nameless(sessionId: string): SessionRegistryEntry | undefined {
  const entry = getEntry(sessionId);
  if (!entry || entry.subagent || entry.raw?.[NAMED_KEY] === true) return undefined;
  // What the person gave to a provider of their own is not the gateway's to read.
  if (isCustomModel(entry.model ?? "")) return undefined;
  return readSessionNames().has(sessionId) ? undefined : entry;
}

/** What the person typed first, whole: the title that the session began with is only its beginning. */
async function firstRequest({ raw }: SessionRegistryEntry): Promise<string> {
  const file = transcriptOf(raw);
  let request = "";
  if (!file) return request;
  await new FileLineReader().read(file, (bytes, start, end) => {
    const message = parseLine(bytes.toString("utf8", start, end));
    if (message?.role !== "user") return true;
    request = message.text;
    return false;
  });
  return request;
}
