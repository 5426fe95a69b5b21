/*
 * Shows what a subagent was asked and what it has done so far, and keeps that current while the
 * run goes on. A change of the run prop starts a read from the host; the answer is merged with the
 * entries already held, turned into turns and put into signals that redraw the view. Reads for one
 * mounted view never overlap: a change that arrives during a read is noted in a ref and picked up
 * by the same loop. Once the run has a terminal status the stop button goes away and the
 * conversation is fetched without reference to earlier entries.
 */
import { useSignal } from "@preact/signals";
import { useEffect, useRef } from "preact/hooks";
import { isSubagentRunTerminal } from "../../../../../shared/prompts/subagent-names.ts";
import type { SubagentRun } from "../../../../../shared/subagents/subagent-run.ts";
import { drawableError, errorMessage } from "../../../../../shared/text/error-message.ts";
import { settledEntries } from "../../../../../shared/timeline/known-entries.ts";
import type { TimelineItem } from "../../../../../shared/timeline/timeline-item.ts";
import { joinHistory } from "../../../../store/session/join-history.ts";
import type { Session } from "../../../../store/session/session.ts";
import { type Turn, turnsOf } from "../../../../store/session/turn.ts";
import { useWorkbench } from "../../../../store/workbench.ts";
import { Failure, useAction } from "../../../../ui/action.tsx";
import { Icon } from "../../../../ui/icons.tsx";
import { Blocks } from "../turn-view.tsx";
import { assignmentText } from "./assignment-text.ts";
import { texts } from "./texts.ts";

/** A subagent's task and conversation, with a button to stop it. */
export function RunConversation({ session, run }: { session: Session; run: SubagentRun }) {
  // A failed read sets problem but leaves turns alone, so what was read before stays visible above
  // the message.
  const { turns, problem } = useConversation(session, run);
  const isOver = isSubagentRunTerminal(run.status);
  return (
    <div class="run">
      <p class="prose dim">{assignmentText(run)}</p>
      {turns?.map((turn, index) => (
        <Blocks key={index} session={session} turn={turn} />
      ))}
      {problem ? <p class="removed">{problem}</p> : <Silence turns={turns} run={run} />}
      {run.error && <p class="removed">{drawableError(run.error)}</p>}
      {!isOver && <Stop session={session} run={run} />}
    </div>
  );
}

/** The subagent's conversation. What is new in it is read after each of its steps. */
function useConversation(session: Session, run: SubagentRun) {
  const { host } = useWorkbench();
  // Null means that no read has succeeded yet, which Silence tells apart from a conversation that
  // was read and is empty.
  const turns = useSignal<readonly Turn[] | null>(null);
  const problem = useSignal("");
  const isReading = useRef(false);
  const wanted = useRef<SubagentRun | undefined>(undefined);
  // The run id is kept with the entries so that entries of one run are not used as the start of
  // another's.
  const read = useRef<{ runId: string; entries: readonly TimelineItem[] }>({ runId: "", entries: [] });
  useEffect(() => {
    wanted.current = run;
    // The loop already in progress will find the run just stored in wanted, so a second loop must
    // not start.
    if (isReading.current) return;
    isReading.current = true;
    void (async () => {
      // Steps during a read lead to only one more read, however many there are.
      while (wanted.current) {
        const { id, status } = wanted.current;
        // Cleared before the request is sent, so that a run stored during the wait is still there
        // when the loop checks again. Clearing it afterwards would lose that step.
        wanted.current = undefined;
        try {
          const isOver = isSubagentRunTerminal(status);
          const before = read.current.runId === id ? read.current.entries : [];
          // Once it is over, the whole conversation is read as it was stored.
          const known = isOver ? undefined : settledEntries(before);
          const place = { sessionId: session.id.peek() ?? "", runId: id, ...(known && { known }) };
          const answer = await host.request("subagents/details", place);
          // The answer says how many leading entries still hold, and the rest are replaced. With
          // 10 entries held, known 8 and 3 new ones, the result has 11. Without a known count,
          // nothing held is kept.
          const entries = [...before.slice(0, answer.known ?? 0), ...answer.entries];
          read.current = { runId: id, entries };
          const joined = joinHistory(turns.peek() ?? [], turnsOf(entries), []);
          // Set before the turns are published, so that they are not first drawn with an outdated
          // running state.
          for (const turn of joined) turn.running.value = !isOver;
          turns.value = joined;
          problem.value = "";
        } catch (error) {
          problem.value = errorMessage(error);
        }
      }
      // No await lies between the loop's last check and this line, so no step can slip in between
      // and go unread.
      isReading.current = false;
    })();
  }, [host, session, run, turns, problem]);
  return { turns: turns.value, problem: problem.value };
}

/**
 * Fills the gap where the conversation would be: a reading note before the first answer, then a
 * note that nothing was said. A run with an error gets no such note, since RunConversation prints
 * the error itself.
 */
function Silence({ turns, run }: { turns: readonly Turn[] | null; run: SubagentRun }) {
  if (turns === null) return <p class="dim reading">{texts.reading()}</p>;
  // An empty list of turns also counts as silent, because every is true for an empty array.
  const isSilent = turns.every(({ items }) => items.value.length === 0);
  if (!isSilent || run.error) return null;
  return <p class="dim">{isSubagentRunTerminal(run.status) ? texts.noAnswer() : texts.noAnswerYet()}</p>;
}

function Stop({ session, run }: { session: Session; run: SubagentRun }) {
  const { host } = useWorkbench();
  const { run: act, problem, isBusy } = useAction();
  const place = { sessionId: session.id.peek() ?? "", runId: run.id };
  return (
    <div>
      <button
        type="button"
        class="button"
        data-inner
        tabIndex={-1}
        disabled={isBusy}
        onClick={() => act(() => host.request("subagents/cancel", place))}
      >
        <Icon name="stop" />
        {texts.stop()}
      </button>
      <Failure message={problem} />
    </div>
  );
}
