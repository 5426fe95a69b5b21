import type { BridgeServices } from "../../host/bridge/bridge-services.ts";
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { log } from "../../host/diagnostics/log.ts";
import { readSessionNames } from "../../host/sessions/kept/session-names.ts";
import type { SessionRegistryEntry } from "../../host/sessions/registry-entry.ts";
import { getEntry, saveRegistry } from "../../host/sessions/registry-store.ts";
import { FileLineReader } from "../../host/sessions/transcripts/line-reader.ts";
import { NAMED_KEY, transcriptOf } from "../../host/sessions/transcripts/transcript-file.ts";
import { parseLine } from "../../host/sessions/transcripts/transcript-lines.ts";
import { getDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { isCustomModel } from "../../shared/models/harness-provider.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { generateTitle } from "./title.ts";

/** The titles of sessions without a prompt, in both languages. */
const UNTITLED = ["", "Sessão sem título", "Untitled session"];

/** How many sessions are named at a time; others are named after their next turn. */
const MOST_NAMED = 16;
/** How often a name is asked for while the model answers none: each time costs the person a request. */
const MOST_TRIES = 10;

/** Gives each new session a short name after its first finished turn. */
export function sessionTitles(host: Pick<BridgeServices, "sessionsChanged">): Subsystem {
  /** A remote host may tell the end of a turn any number of times. */
  const naming = new Set<string>();
  const tries = new Map<string, number>();
  return {
    hear(push) {
      if (push.kind !== "agent-event" || push.event.type !== "status" || push.event.status !== "done") return;
      const { key } = push;
      const tried = tries.get(key) ?? 0;
      if (naming.has(key) || naming.size >= MOST_NAMED || tried >= MOST_TRIES) return;
      naming.add(key);
      tries.set(key, tried + 1);
      void nameSession(key).then((isNamed) => {
        naming.delete(key);
        if (!isNamed) return;
        tries.delete(key);
        host.sessionsChanged();
      });
    },
  };
}

/** Names a session; answers whether it did. Never fails. */
async function nameSession(sessionId: string): Promise<boolean> {
  try {
    const entry = nameless(sessionId);
    if (!entry) return false;
    const message = (await firstRequest(entry)) || entry.title.trim();
    if (UNTITLED.includes(message)) return false;
    const title = await generateTitle(message);
    // The person may have named or deleted the session meanwhile.
    const current = title && nameless(sessionId);
    if (!current) return false;
    return saveRegistry({ [sessionId]: { ...current, title, raw: { ...current.raw, [NAMED_KEY]: true } } });
  } catch (error) {
    log("titles", "could not name the session:", errorMessage(error));
    return false;
  }
}

/** The session's entry if it still needs a name. */
function nameless(sessionId: string): SessionRegistryEntry | undefined {
  const entry = getEntry(sessionId);
  if (!entry || entry.subagent || entry.raw?.[NAMED_KEY] === true) return undefined;
  // Texts for one of the person's own providers must not be sent to the gateway. Sessions in the cloud use the gateway's
  // models in any case.
  const model = entry.model ?? (entry.harness === "vorq-cloud" ? "" : getDesktopSettings().model);
  if (isCustomModel(model)) return undefined;
  return readSessionNames().has(sessionId) ? undefined : entry;
}

/** The person's complete first request; the session's title is only its beginning. */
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
