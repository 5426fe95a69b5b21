/*
 * Draws delegated work as one row that opens to show more, in two variants. RunStep has a full run
 * record and puts the live conversation below the row; ToldRunStep has only what was extracted
 * from the tool call, so it shows the assignment, result and error as fixed text. Both take their
 * sign from the same table, and both keep the open state in a signal that is handed in, not in the
 * component.
 */
import type { Signal } from "@preact/signals";
import { formatTokens } from "../../../../../shared/activity-texts/number-texts.ts";
import { isSubagentRunTerminal } from "../../../../../shared/prompts/subagent-names.ts";
import type { SubagentRun } from "../../../../../shared/subagents/subagent-run.ts";
import type { Session } from "../../../../store/session/session.ts";
import type { ToolItem } from "../../../../store/session/turn.ts";
import { Markdown } from "../../../../text/markdown.tsx";
import { secondClock } from "../../../../ui/clock.ts";
import type { IconName } from "../../../../ui/icons.tsx";
import type { MarkState } from "../../../../ui/mark.tsx";
import { elapsedText } from "../../../../words/times.ts";
import { StepRow } from "../steps/step.tsx";
import { assignmentText } from "./assignment-text.ts";
import { RunConversation } from "./run-conversation.tsx";
import { texts } from "./texts.ts";
import type { ToldRun } from "./told-run.ts";

interface RunStepProps {
  session: Session;
  run: SubagentRun;
  open: Signal<boolean | undefined>;
}

/** A line for delegated work, with the subagent's conversation below it. */
export function RunStep({ session, run, open }: RunStepProps) {
  // An undefined value counts as closed. The first toggle writes true, and from then on the signal
  // holds a boolean.
  const isOpen = open.value === true;
  return (
    <StepRow
      sign={RUN_SIGNS[run.status]}
      who={run.definition.color}
      verb={run.definition.name}
      object={assignmentText(run)}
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

/** Delegated work of which this session has no record: shows what the tool call itself contains. */
export function ToldRunStep({ item, told }: { item: ToolItem; told: ToldRun }) {
  const { agent, status, assignment, result, error } = told;
  const isOpen = item.open.value === true;
  return (
    <StepRow
      item={item}
      // The outcome of work that was still running is unknown.
      sign={isSubagentRunTerminal(status) ? RUN_SIGNS[status] : "agent"}
      verb={agent}
      object={assignment}
      outcome={isSubagentRunTerminal(status) ? texts.states[status]() : texts.inBackground()}
      isOpen={isOpen}
      toggle={() => {
        item.open.value = !isOpen;
      }}
    >
      <div class="run">
        <p class="prose dim">{assignment}</p>
        <div class="prose">
          <Markdown text={result} />
        </div>
        {error && <p class="removed">{error}</p>}
      </div>
    </StepRow>
  );
}

/**
 * The Record type makes the compiler demand a sign for each status. A cancelled run shares the
 * sign of a completed one, while an interrupted run is marked as failed.
 */
const RUN_SIGNS: Record<SubagentRun["status"], IconName | MarkState> = {
  queued: "idle",
  running: "runs",
  "needs-input": "waits",
  completed: "agent",
  failed: "failed",
  cancelled: "agent",
  interrupted: "failed",
};

function RunOutcome({ run }: { run: SubagentRun }) {
  const tokens = run.usage?.totalTokens ?? 0;
  // The background note is dropped once the run is over, even though its mode stays "background".
  const isInBackground = run.mode === "background" && !isSubagentRunTerminal(run.status);
  const parts = [
    texts.states[run.status](),
    isInBackground && texts.inBackground(),
    timeText(run),
    tokens > 0 && `${formatTokens(tokens)} tokens`,
  ];
  // Empty strings and false are removed before joining, so no stray separators appear. A queued
  // background run with no start time and no usage gives "queued · in the background".
  return <>{parts.filter(Boolean).join(" · ")}</>;
}

/** The run's duration so far, or in total. */
export function timeText({ startedAt, finishedAt }: SubagentRun): string {
  // The clock is read only while there is no finish time, so a finished run keeps a fixed
  // duration. Started at 1000 and finished at 61000, elapsedText receives 60000. A run that has
  // not started gives an empty string, which callers can filter out.
  return startedAt === undefined ? "" : elapsedText((finishedAt ?? secondClock.value) - startedAt);
}
