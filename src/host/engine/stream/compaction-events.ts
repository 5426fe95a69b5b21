import { t } from "../../../shared/language/ui-language.ts";
import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import { asNumber, asRecord, str } from "../../../shared/text/json-values.ts";
import type { HarnessEventFrame } from "../../harness/child/harness-child.ts";
import type { Emit } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import { foldUsage } from "./session-usage.ts";

const MAX_DETAIL = 240;

/** Reports that the child has compacted its history by itself, or has tried to. */
export function reportAutomaticCompaction(
  emit: Emit,
  session: LiveSession,
  run: TurnRun,
  frame: HarnessEventFrame,
): void {
  const result = asRecord(frame.result);
  const reason = result ? "" : failureOf(frame);
  if (reason !== "") {
    emit(session.id, { type: "compaction", phase: "failed", trigger: "auto", message: reason }, run.turnId);
    return;
  }
  contextTokens(session).then((tokensAfter) => {
    if (run.outcome && run.outcome !== "done") return;
    foldUsage(session, tokensAfter);
    const event = completedCompaction("auto", asNumber(result?.tokensBefore), tokensAfter);
    // The compaction may have taken longer than the turn.
    emit(session.id, event, session.run === run ? run.turnId : undefined);
  });
}

function failureOf({ aborted, errorMessage, skipped }: HarnessEventFrame): string {
  if (aborted === true) return t("Compactação interrompida.", "Compaction interrupted.");
  const detail = compactionDetail(str(errorMessage));
  if (detail !== "") return detail;
  return skipped === true ? t("Nada para compactar.", "Nothing to compact.") : "";
}

export function completedCompaction(
  trigger: "auto" | "manual",
  tokensBefore: number | null,
  tokensAfter: number | null,
): AgentEvent {
  return {
    type: "compaction",
    phase: "completed",
    trigger,
    ...(tokensBefore !== null && { tokensBefore }),
    ...(tokensAfter !== null && { tokensAfter }),
  };
}

/** How many tokens the conversation takes in the model's context, or null when the child can't tell. */
export async function contextTokens({ child }: LiveSession): Promise<number | null> {
  try {
    const { contextUsage } = await child.request("get_state");
    return asNumber(asRecord(contextUsage)?.tokens);
  } catch {
    return null;
  }
}

/** A failure in one short line, as the page shows it. */
export function compactionDetail(text: string): string {
  return text.replace(/\s+/g, " ").trim().slice(0, MAX_DETAIL);
}
