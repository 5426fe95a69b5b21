/*
 * Shows a workflow tool call as one row that opens into its review, fix and verify stages.
 * workflowOf gathers the view from the call, its turn and the session's runs; WorkflowStep derives
 * the row's state and duration from it, and Stages lays out the steps by kind. At most one step's
 * details are expanded under its stage, either the person's choice or a step that stopped. Told
 * then shows the structured result and hands the run to RunConversation for the conversation
 * itself.
 */
import { useState } from "preact/hooks";
import { WORKFLOW_STEP_KINDS, type WorkflowStepKind } from "../../../../../shared/workflows/step-result.ts";
import type { Session } from "../../../../store/session/session.ts";
import type { ToolItem, Turn } from "../../../../store/session/turn.ts";
import { secondClock } from "../../../../ui/clock.ts";
import { Icon } from "../../../../ui/icons.tsx";
import { Mark } from "../../../../ui/mark.tsx";
import { elapsedText } from "../../../../words/times.ts";
import { StepRow } from "../steps/step.tsx";
import { stepText } from "../steps/step-text.ts";
import { RunConversation } from "./run-conversation.tsx";
import { timeText } from "./run-step.tsx";
import { texts } from "./texts.ts";
import { isPassed, isUnderWay, type ToldStep, type WorkflowCell, workflowOf } from "./workflow-view.ts";
import "./delegation.css";

interface WorkflowStepProps {
  session: Session;
  turn: Turn;
  item: ToolItem;
}

/** A workflow in three lines: parallel reviews, the fix, the verification. */
export function WorkflowStep({ session, turn, item }: WorkflowStepProps) {
  const view = workflowOf(item, turn, session.runs.value.values(), session.turns.value);
  // Both conditions are needed: a call that never received a result no longer counts as running
  // once its turn has ended.
  const isRunning = item.result.value === null && turn.running.value;
  // Until the person toggles the row, it is open while running or when the workflow stopped, and
  // closed otherwise. After a toggle the stored boolean wins, even when the state changes.
  const isOpen = item.open.value ?? (isRunning || view.stoppedAt !== undefined);
  const cells = WORKFLOW_STEP_KINDS.flatMap((kind) => view.cells[kind]);
  // An error counts as a refusal only if no step has a run. With at least one run, the stages are
  // shown instead of the raw output.
  const isRefused = item.result.value?.isError === true && cells.length === 0;
  const { verb } = stepText(item, isRunning ? "runs" : isRefused ? "tried" : "ran", session.folder.value);
  // Without a start time on the call, the first step that is not from before supplies it. Steps
  // from before are passed over so that their age does not lengthen the duration.
  const begun = item.startedAt ?? cells.find(({ isFromBefore }) => !isFromBefore)?.run.createdAt;
  // The last cell in stage order supplies the end if the call has none. It can still be undefined,
  // and then the duration is left out.
  const end = isRunning ? secondClock.value : (item.endedAt ?? cells.at(-1)?.run.finishedAt);
  const outcome = isRefused
    ? [texts.states.failed()]
    : [
        view.stoppedAt && texts.stoppedAt[view.stoppedAt](),
        begun !== undefined && end !== undefined && elapsedText(end - begun),
      ];
  return (
    <StepRow
      item={item}
      sign={isRunning ? "runs" : view.stoppedAt ? "failed" : "list"}
      verb={verb}
      object={view.name}
      isCode
      outcome={outcome.filter(Boolean).join(" · ")}
      isOpen={isOpen}
      toggle={() => {
        item.open.value = !isOpen;
      }}
    >
      {isRefused ? (
        <pre class="output">{item.result.value?.output}</pre>
      ) : (
        <Stages session={session} cells={view.cells} told={view.told} isRunning={isRunning} />
      )}
    </StepRow>
  );
}

interface StagesProps {
  session: Session;
  cells: Record<WorkflowStepKind, WorkflowCell[]>;
  told: readonly ToldStep[];
  isRunning: boolean;
}

/**
 * Steps known only from told are listed as plain lines that cannot be opened. The placeholder for
 * an empty stage appears only if told is empty altogether, so one told step suppresses it in each
 * stage.
 */
function Stages({ session, cells, told, isRunning }: StagesProps) {
  // Undefined means that the person has not chosen yet. Closing the shown step stores a string
  // instead, so the ?? below does not bring the failed step back.
  const [chosen, choose] = useState<string>();
  const all = WORKFLOW_STEP_KINDS.flatMap((kind) => cells[kind]);
  const stopped = all.filter((cell) => !isPassed(cell) && !isUnderWay(cell));
  // Until the person chooses a step, a failed one is shown. Its failure may have stopped others.
  const failed = stopped.find(({ run }) => run.status !== "cancelled") ?? stopped[0];
  // If review a was cancelled and review b failed, b is shown although a comes first. If all
  // stopped steps were cancelled, the first of them is shown.
  const shown = chosen ?? failed?.stepId;
  return (
    <dl class="stages">
      {WORKFLOW_STEP_KINDS.map((kind) => {
        // The id is looked up in each stage separately, so the details open below the stage that
        // contains the step.
        const open = cells[kind].find(({ stepId }) => stepId === shown);
        return (
          <div key={kind}>
            <dt>{texts.stages[kind]()}</dt>
            <dd>
              <div class="parts">
                {cells[kind].map((cell) => (
                  <Part
                    key={cell.stepId}
                    cell={cell}
                    isChosen={cell === open}
                    choose={() => choose(cell === open ? "" : cell.stepId)}
                  />
                ))}
                {told.map(
                  (step) =>
                    step.kind === kind && (
                      <p class="part" key={step.stepId}>
                        {step.status === "completed" ? (
                          <Icon name="check" />
                        ) : (
                          <Mark state={step.status === "pending" ? "idle" : "failed"} />
                        )}
                        <b class="cut">{step.stepId}</b>
                      </p>
                    ),
                )}
                {cells[kind].length === 0 && told.length === 0 && (
                  <p class="part dim">
                    <Mark state="idle" />
                    {isRunning ? texts.waitsFor[kind]() : texts.notBegun()}
                  </p>
                )}
              </div>
              {open && <Told key={open.run.id} session={session} cell={open} />}
            </dd>
          </div>
        );
      })}
    </dl>
  );
}

interface PartProps {
  cell: WorkflowCell;
  isChosen: boolean;
  choose: () => void;
}

function Part({ cell, isChosen, choose }: PartProps) {
  const { stepId, run, isFromBefore, attempt } = cell;
  // A step from before shows only that note. For others the attempt number appears from the second
  // attempt on, since a first attempt needs no mention.
  const facts = isFromBefore
    ? [texts.fromBefore()]
    : [run.definition.name, attempt > 1 && texts.attempt(attempt), outcomeText(cell)];
  return (
    <button type="button" class="part" data-inner tabIndex={-1} aria-pressed={isChosen} onClick={choose}>
      {isUnderWay(cell) ? (
        <Mark state={run.status === "needs-input" ? "waits" : run.status === "queued" ? "idle" : "runs"} />
      ) : isPassed(cell) ? (
        <Icon name="check" />
      ) : (
        <Mark state="failed" />
      )}
      <b class="cut">{stepId}</b>
      <small class="cut">{facts.filter(Boolean).join(" · ")}</small>
    </button>
  );
}

/**
 * Describes a step by what it produced, if it completed with a structured result: a review with 2
 * findings gives "2 findings". Otherwise the status word is used, or the duration where that word
 * is empty, as for a running step. The last line handles verify, the kind that remains.
 */
function outcomeText({ run }: WorkflowCell): string {
  const result = run.structuredResult;
  if (run.status !== "completed" || !result) return texts.states[run.status]() || timeText(run);
  if (result.kind === "review") return texts.findings(result.findings.length);
  if (result.kind === "fix") return texts.files(result.files.length);
  return result.passed ? texts.passed() : texts.notPassed();
}

/** The step's result, and on request its conversation. */
function Told({ session, cell }: { session: Session; cell: WorkflowCell }) {
  const { run } = cell;
  // Only the first render uses this initial value, and Stages keys Told by run id, so another run
  // starts afresh. Without a structured result there is no button to open the conversation, so it
  // has to start open. If the result arrives later, the conversation stays open and the button
  // appears.
  const [isOpen, setOpen] = useState(isUnderWay(cell) || run.structuredResult === undefined);
  return (
    <div class="told">
      <Findings cell={cell} />
      {run.structuredResult && (
        <button
          type="button"
          class="button"
          data-inner
          tabIndex={-1}
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          <Icon name={isOpen ? "down" : "right"} />
          {texts.conversation()}
        </button>
      )}
      {isOpen && <RunConversation session={session} run={run} />}
    </div>
  );
}

function Findings({ cell: { run } }: { cell: WorkflowCell }) {
  const result = run.structuredResult;
  if (!result) return null;
  if (result.kind === "fix") return <p>{result.summary}</p>;
  const notes =
    result.kind === "review"
      ? result.findings.map(({ severity, message, file, line }) => ({
          isBad: severity === "error",
          name: texts.severities[severity](),
          detail: message,
          place: `${file}:${line}`,
        }))
      : result.checks.map(({ name, passed, details }) => ({
          isBad: !passed,
          name: passed ? texts.passed() : texts.notPassed(),
          detail: details,
          place: name,
        }));
  return (
    <ul class="notes">
      {notes.map(({ isBad, name, detail, place }, index) => (
        <li key={index}>
          <b class={isBad ? "removed" : ""}>{name}</b>
          <span>
            {detail} <code>{place}</code>
          </span>
        </li>
      ))}
    </ul>
  );
}
