/*
 * Draws one delegated run as a step that opens: a row with sign, name, assignment and outcome, and
 * the run's conversation as its content. The open state comes in as a signal from the caller, so
 * it outlives this component. The conversation is requested from the host in an effect, turned
 * into turns and drawn by Blocks. Two signals local to the conversation hold the loaded turns and
 * the error text.
 */
import { type Signal, signal } from "@preact/signals";
import { useEffect, useMemo } from "preact/hooks";
import type { SubagentDetails } from "../../../../shared/protocol/agent-events.ts";
import { formatTokens } from "../../../../shared/shell-texts/number-texts.ts";
import type { SubagentRun } from "../../../../shared/subagents/subagent-run.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import type { Session } from "../../../store/session.ts";
import { newTurn, type Turn, turnsOf } from "../../../store/turn.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { secondClock } from "../../../ui/clock.ts";
import type { IconName } from "../../../ui/icons.tsx";
import type { MarkState } from "../../../ui/mark.tsx";
import { text } from "../../../ui/text.ts";
import { elapsedText } from "../../../ui/times.ts";
import { StepRow } from "./step.tsx";
import { Blocks } from "./turn-view.tsx";

interface RunStepProps {
  session: Session;
  run: SubagentRun;
  open: Signal<boolean | undefined>;
}

/** Delegated work: who does what, and its own conversation in place. */
export function RunStep({ session, run, open }: RunStepProps) {
  // Undefined counts as closed, so the first toggle of an untouched step writes true.
  const isOpen = open.value === true;
  return (
    <StepRow
      sign={SIGNS[run.status]}
      verb={run.definition.name}
      object={run.assignment}
      outcome={<RunOutcome run={run} />}
      isOpen={isOpen}
      toggle={() => {
        open.value = !isOpen;
      }}
    >
      <RunConversation session={session} run={run} />
    </StepRow>
  );
}

/**
 * The Record type demands a sign for each status, so a status added to SubagentRun fails type
 * checking until it has one here.
 */
const SIGNS: Record<SubagentRun["status"], IconName | MarkState> = {
  queued: "idle",
  running: "runs",
  "needs-input": "waits",
  completed: "agent",
  failed: "failed",
  cancelled: "agent",
  interrupted: "failed",
};

function RunOutcome({ run }: { run: SubagentRun }) {
  // A running run reads the clock signal, so its time moves on by itself. Other unfinished runs
  // stand still at their last update: started at 1000 and waiting since 61000 gives 60000.
  const end = run.finishedAt ?? (run.status === "running" ? secondClock.value : run.updatedAt);
  const parts = run.startedAt ? [elapsedText(end - run.startedAt)] : [];
  const tokens = run.usage?.totalTokens ?? 0;
  if (tokens > 0) parts.push(`${formatTokens(tokens)} tokens`);
  return <>{parts.join(" · ")}</>;
}

function RunConversation({ session, run }: { session: Session; run: SubagentRun }) {
  const { host } = useWorkbench();
  // Null means nothing has loaded yet; an empty array means loaded without turns, and only that
  // brings up the "no answer yet" line.
  const shown = useMemo(() => signal<Turn[] | null>(null), []);
  const problem = useMemo(() => signal(""), []);
  // A run that goes on is read again whenever it has taken a step.
  useEffect(() => {
    // Each effect run has its own flag. The cleanup clears it, so a late reply to an older request
    // cannot overwrite a newer one.
    let isCurrent = true;
    const show = (details: SubagentDetails) => {
      if (isCurrent) shown.value = conversationOf(details);
    };
    host
      .request("subagents/details", { sessionId: session.id.peek() ?? "", runId: run.id })
      .then(show, (error) => {
        if (isCurrent) problem.value = errorMessage(error);
      });
    return () => {
      isCurrent = false;
    };
  }, [host, session, run.id, run.updatedAt, shown, problem]);

  if (problem.value) return <p class="output">{problem}</p>;
  return (
    <div class="run">
      {/* The line above shows its beginning only. */}
      {run.assignment.length > 80 && <p class="prose dim">{run.assignment}</p>}
      {shown.value?.map((turn, index) => (
        <Blocks key={index} session={session} turn={turn} />
      ))}
      {run.error && <p class="removed">{run.error}</p>}
      {shown.value?.length === 0 && !run.error && (
        <p class="dim">{text("Ainda sem resposta.", "No answer yet.")}</p>
      )}
    </div>
  );
}

/** Its first request is the assignment, which already stands above. */
function conversationOf({ entries }: SubagentDetails): Turn[] {
  return turnsOf(entries).map((turn) => newTurn(null, turn.items.peek()));
}
