import { log } from "../../host/diagnostics/log.ts";
import { readSessionChapters, setSessionChapter } from "../../host/sessions/session-chapters.ts";
import { setSessionName } from "../../host/sessions/session-names.ts";
import { t } from "../../shared/language/ui-language.ts";
import { asString, type JsonRecord, str } from "../../shared/text/json-values.ts";

export function sessionRequests() {
  return {
    "app/sessions/rename": (params: JsonRecord) => {
      if (setSessionName(str(params.sessionId), str(params.name))) return {};
      throw new Error(t("Não foi possível renomear a sessão.", "Couldn't rename the session."));
    },
    "app/sessions/chapters": (params: JsonRecord) => ({
      chapters: readSessionChapters(str(params.sessionId)),
    }),
    "app/sessions/chapter": (params: JsonRecord) => {
      const sessionId = str(params.sessionId);
      const turnIndex = typeof params.turnIndex === "number" ? params.turnIndex : -1;
      const partId = asString(params.partId);
      const chapters = setSessionChapter(
        sessionId,
        { turnIndex, ...(partId && { partId }) },
        str(params.title),
      );
      if (!chapters) {
        log("chapters", `could not pin turn ${turnIndex} in ${sessionId || "(no session)"}`);
        throw new Error(t("Não foi possível fixar.", "Couldn't save the pin."));
      }
      log("chapters", `session ${sessionId} now holds ${chapters.length} chapter(s)`);
      return { chapters };
    },
  };
}
