/*
 * Renames sessions and reads or sets their chapters in the kept session data. The store functions
 * report failure by a falsy result, which is turned into a thrown error here, so a page never
 * takes a failed write for a saved one.
 */
import type { BridgeServices } from "../../host/bridge/bridge-services.ts";
import { log } from "../../host/diagnostics/log.ts";
import { readSessionChapters, setSessionChapter } from "../../host/sessions/kept/session-chapters.ts";
import { setSessionName } from "../../host/sessions/kept/session-names.ts";
import { writeFailure } from "../../host/state/state-directory.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { asString, type JsonRecord, str } from "../../shared/text/json-values.ts";

export function sessionRequests(host: Pick<BridgeServices, "sessionsChanged">) {
  return {
    "app/sessions/rename": (params: JsonRecord) => {
      if (!setSessionName(str(params.sessionId), str(params.name))) {
        throw writeFailure(t("Não foi possível renomear a sessão.", "Couldn't rename the session."));
      }
      // Only after a successful write, so listeners don't reload for a name that wasn't stored.
      host.sessionsChanged();
      return {};
    },
    "app/sessions/chapters": (params: JsonRecord) => ({
      chapters: readSessionChapters(str(params.sessionId)),
    }),
    "app/sessions/chapter": (params: JsonRecord) => {
      const sessionId = str(params.sessionId);
      // Without a number the index is -1, and it is left to setSessionChapter to accept or refuse
      // it.
      const turnIndex = typeof params.turnIndex === "number" ? params.turnIndex : -1;
      const partId = asString(params.partId);
      // An empty partId is left out entirely, so the chapter then refers to the turn alone. The
      // result is the session's whole list after the change.
      const chapters = setSessionChapter(
        sessionId,
        { turnIndex, ...(partId && { partId }) },
        str(params.title),
      );
      // An empty list is truthy and counts as success; only a missing one is a failure.
      if (!chapters) {
        log("chapters", `could not pin turn ${turnIndex} in ${sessionId || "(no session)"}`);
        throw writeFailure(t("Não foi possível fixar.", "Couldn't save the pin."));
      }
      log("chapters", `session ${sessionId} now holds ${chapters.length} chapter(s)`);
      return { chapters };
    },
  } satisfies Requests;
}
