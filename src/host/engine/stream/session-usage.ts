import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";

/** Reports the usage of the assistant message that has ended, once for each message. */
export function publishUsage(
  { emit, subagents }: Engine,
  session: LiveSession,
  run: TurnRun,
  usage: TokenUsage,
): void {
  const known = session.usage;
  if (known.publishedSeq === session.assistantSeq) return;
  known.publishedSeq = session.assistantSeq;
  const soFar = known.last?.totalTokens ?? 0;
  known.last = {
    ...usage,
    ...(known.totalKnown && { totalTokens: soFar + usage.inputTokens + usage.outputTokens }),
  };
  run.trace.usage(known.last);
  emit(
    session.id,
    { type: "usage", usage: subagents?.existing()?.withUsage(session.id, known.last) ?? known.last },
    run.turnId,
  );
}

/** Notes that the context holds `tokensAfter` after a compaction; the session's total usage stays. */
export function foldUsage(session: LiveSession, tokensAfter: number | null): void {
  const { last } = session.usage;
  if (tokensAfter === null || !last) return;
  session.usage.last = { ...last, inputTokens: tokensAfter, outputTokens: 0 };
}
