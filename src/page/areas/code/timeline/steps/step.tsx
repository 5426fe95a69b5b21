/*
 * Draws the steps of an agent's work as rows that fold: tool calls, thoughts and chores. ToolStep
 * first hands delegated runs and workflows to their own components, then derives a state from the
 * item, the turn and the session's cards, and that state chooses the verb, the picture and the
 * outcome. StepRow is the shared frame, and ToolInside fills it for tools once it is open. Whether
 * a tool or thought is open lives in the item's `open` signal, where an unset value means that the
 * person has not chosen and the defaults apply.
 */
import type { ComponentChildren } from "preact";
import { useEffect, useId } from "preact/hooks";
import { toolFamily } from "../../../../../shared/activity-texts/tool-texts.ts";
import type { SubagentColor } from "../../../../../shared/prompts/subagent-names.ts";
import { settledTerminalText } from "../../../../../shared/terminal-output/terminal-text.ts";
import { cutText } from "../../../../../shared/text/cut-text.ts";
import { planFromTodoOutput } from "../../../../../shared/todo-plan/todo-plan.ts";
import type { StepArea } from "../../../../store/area.ts";
import { toolOf } from "../../../../store/session/cards.ts";
import { runOf } from "../../../../store/session/delegated-run.ts";
import type { Card, Session } from "../../../../store/session/session.ts";
import {
  type ChoreItem,
  delegates,
  type Item,
  type TextItem,
  type ToolItem,
  type Turn,
} from "../../../../store/session/turn.ts";
import { useWorkbench } from "../../../../store/workbench.ts";
import { changeOf } from "../../../../text/change.ts";
import { ChangeView } from "../../../../text/change-view.tsx";
import { Markdown } from "../../../../text/markdown.tsx";
import { secondClock } from "../../../../ui/clock.ts";
import { Icon, type IconName } from "../../../../ui/icons.tsx";
import { Loaded } from "../../../../ui/loaded.tsx";
import { Mark, type MarkState } from "../../../../ui/mark.tsx";
import { elapsedText, spanText } from "../../../../words/times.ts";
import { PlanSteps } from "../../console/plan-steps.tsx";
import { drawnAs } from "../../find/places.ts";
import { texts as codeTexts } from "../../texts.ts";
import { RunStep, ToldRunStep } from "../delegation/run-step.tsx";
import { toldRun } from "../delegation/told-run.ts";
import { WorkflowStep } from "../delegation/workflow-step.tsx";
import { drivesWorkflow } from "../delegation/workflow-view.ts";
import { texts } from "../texts.ts";
import { opensApp } from "../work.ts";
import { AnsweredQuestions, questionsOf } from "./answered-questions.tsx";
import { argumentsText, isForReading, outcomeText, pathIn, stepText } from "./step-text.ts";
import type { StepState } from "./verbs.ts";

interface StepRowProps {
  /** The item that the line shows, if it can be searched. */
  item?: Item;
  /**
   * Either kind of picture goes through this one field, and isMark tells them apart at run time.
   */
  sign: IconName | MarkState;
  /** The subagent's colour for the picture. */
  who?: SubagentColor;
  verb: string;
  object?: string;
  isCode?: boolean;
  outcome?: ComponentChildren;
  isOpen: boolean;
  /**
   * Without it the row is still a button that can take focus, but it has no expanded state and a
   * click does nothing.
   */
  toggle: (() => void) | undefined;
  children?: ComponentChildren;
}

/**
 * `satisfies` rejects a name that is no MarkState, but it does not notice one that is absent. A
 * state added to MarkState has to be added here too, or isMark sends it to Icon.
 */
const MARKS: readonly string[] = ["runs", "waits", "failed", "unseen", "idle"] satisfies MarkState[];
const isMark = (sign: IconName | MarkState): sign is MarkState => MARKS.includes(sign);

/** A line for a step, with its content below when it is opened. */
export function StepRow({
  item,
  sign,
  who,
  verb,
  object: whole = "",
  isCode,
  outcome,
  isOpen,
  toggle,
  children,
}: StepRowProps) {
  // Links the button to its content through aria-controls, which is set only while that content is
  // rendered.
  const id = useId();
  // Cut, since no line is that wide and laying out a whole script would block the window.
  const object = cutText(whole, 1000).replace(/\s+/g, " ");
  // The content is not created while the row is closed, so folded steps do not pay for rendering
  // their output.
  return (
    <>
      <button
        type="button"
        ref={item ? drawnAs(item) : null}
        class="step"
        data-stop
        tabIndex={-1}
        aria-expanded={toggle ? isOpen : undefined}
        aria-controls={isOpen && children ? id : undefined}
        onClick={toggle}
      >
        {isMark(sign) ? <Mark state={sign} /> : <Icon name={sign} class={who ? `who-${who}` : ""} />}
        <span>{verb}</span>
        {isCode ? <code class="cut">{object}</code> : <span class="cut">{object}</span>}
        <span class="number outcome">{outcome}</span>
      </button>
      {isOpen && children && (
        <div id={id} class="inside">
          {children}
        </div>
      )}
    </>
  );
}

interface ToolStepProps {
  session: Session;
  turn: Turn;
  item: ToolItem;
  /** The latest edit of a running turn is open; older ones are folded. */
  isNewestEdit: boolean;
}

/**
 * The hooks stand before the early returns because they must run in the same order at each
 * rendering, even when the item turns out to be a delegated run.
 */
export function ToolStep({ session, turn, item, isNewestEdit }: ToolStepProps) {
  const { sessions, settings } = useWorkbench();
  const isLeftOut = item.result.value?.isLeftOut === true;
  // Kept apart from `isOpen` below: this is only the person's own choice, so a step that nobody
  // has touched still counts as not folded and has its left-out output read.
  const isOpened = item.open.value;
  useEffect(() => {
    // Opening the step again is another attempt.
    if (isLeftOut && isOpened !== false) void sessions.readOutputs(session, [item]);
  }, [sessions, session, item, isLeftOut, isOpened]);
  // The order matters: a run found in the session wins over one that can only be told from the
  // item, then come workflow calls, and what remains is drawn as an ordinary tool.
  const run = runOf(session, turn, item);
  if (run) return <RunStep session={session} run={run} open={item.open} />;
  const told = delegates(item) ? toldRun(item) : null;
  if (told) return <ToldRunStep item={item} told={told} />;
  if (drivesWorkflow(item)) return <WorkflowStep session={session} turn={turn} item={item} />;

  const result = item.result.value;
  const state = stateOf(session, turn, item);
  const { icon, verb, object } = stepText(item, state, session.folder.value);
  // A running command only has its text as content, and only when the line does not show it completely.
  const isSame =
    result?.detail !== undefined && !result.isError && changeOf(result.detail).lines.length === 0;
  // Decides whether the row can be opened at all. A finished edit without changed lines has
  // nothing inside unless it has previews, whereas a failed one does, since its error is worth
  // reading.
  const hasInside =
    (result !== null && !isSame) || hiddenCommand(item) !== "" || item.previews.value.length > 0;
  // The person's choice comes first, and the defaults count only while there is none. An edit that
  // is open just because it is the newest therefore folds by itself when the turn stops running,
  // but one that the person opened stays open. With nothing inside, the row is closed whatever was
  // chosen.
  const isOpen =
    hasInside &&
    (item.open.value ??
      ((settings.current.value.toolsExpandedByDefault && isForReading(item)) ||
        opensApp(item) ||
        // Open when a server's address was found, since that is what the person needs.
        ((isNewestEdit || item.previews.value.length > 0) && turn.running.value)));
  // The tool's own icon remains for steps that signOf has no mark for, such as successful and
  // refused ones.
  const sign = signOf(item, state) ?? icon;
  return (
    <StepRow
      item={item}
      sign={sign}
      verb={verb}
      object={object}
      isCode
      outcome={<Outcome item={item} state={state} />}
      isOpen={isOpen}
      toggle={hasInside ? () => (item.open.value = !isOpen) : undefined}
    >
      <ToolInside session={session} item={item} />
    </StepRow>
  );
}

/**
 * "check" is the only icon here; the other three are marks, which StepRow separates with isMark.
 */
const CHORE_SIGNS = { ahead: "idle", runs: "runs", done: "check", failed: "failed" } as const;

export function ChoreStep({ item }: { item: ChoreItem }) {
  const { label, outcome, startedAt = 0, endedAt } = item;
  const state = item.state.value;
  // The clock is read only while the chore runs, so a finished one is not rendered again every
  // second. Without an end time the difference is 0 and no time is shown.
  const spent = (state === "runs" ? secondClock.value : (endedAt ?? startedAt)) - startedAt;
  // A chore from 10000 to 10900 took 900 ms and gives `false`, which renders nothing; one that
  // ended at 12500 shows the text for 2500 ms.
  const time = state === "runs" ? elapsedText(spent) : spent >= 1000 && spanText(spent);
  return (
    <StepRow
      sign={CHORE_SIGNS[state]}
      verb={label(state === "done")}
      outcome={state === "done" && outcome ? outcome : time}
      isOpen={false}
      toggle={undefined}
    />
  );
}

/**
 * The checks go from the most final to the least: a refusal, then a result, then the end of the
 * turn, and only then the cards. A permission card can therefore no longer turn a finished step
 * back into one that asks.
 */
function stateOf(session: Session, turn: Turn, item: ToolItem): StepState {
  if (item.isRefused.value) return "tried";
  const result = item.result.value;
  // A failed command has still run.
  if (result?.isError && toolFamily(item.name) !== "shell") return "tried";
  if (result !== null) return "ran";
  // The turn ended while the tool ran or waited for permission.
  if (!turn.running.value) return "tried";
  // A subagent's calls are not in the session's own turns.
  const isAbout = ({ kind, request }: Card) =>
    kind === "permission" && toolOf(session, request, request.subagent && [turn]) === item;
  // Reading the cards here makes the row follow them: it goes from "asks" to "runs" as soon as no
  // permission card points to this item.
  return session.cards.value.some(isAbout) ? "asks" : "runs";
}

/** The picture for a running or failed step; undefined for the tool's own. */
function signOf(item: ToolItem, state: StepState): MarkState | undefined {
  // A refusal keeps the tool's own icon, even if the result is an error; Outcome says in words
  // that it was denied.
  if (item.isRefused.value) return undefined;
  // A tool that asks questions counts as running for its verb, but its mark shows that the person
  // has to act.
  if (state === "asks" || (state === "runs" && asksPerson(item))) return "waits";
  if (state === "runs") return "runs";
  // The error is read from the result and not from the state, because a failed shell command has
  // the state "ran" and would otherwise look successful.
  return item.result.value?.isError ? "failed" : undefined;
}

const asksPerson = (item: ToolItem) => questionsOf(item).length > 0;

/** The full command, if the line above shows only part of it. */
function hiddenCommand({ name, args }: ToolItem): string {
  const command = toolFamily(name) === "shell" && typeof args.command === "string" ? args.command : "";
  // A one-line command of 60 characters gives nothing extra, while one of 61, or a short one with
  // a line break, is returned whole for ToolInside to repeat above the output.
  return command.length > 60 || command.includes("\n") ? command : "";
}

/**
 * The refusal is tested first, so that it is named as such even when the tool also has a result.
 */
function Outcome({ item, state }: { item: ToolItem; state: StepState }) {
  const result = item.result.value;
  if (item.isRefused.value) return texts.refused();
  if (!result) {
    if (state === "tried") return texts.stopped();
    if (state === "asks" || item.startedAt === undefined) return null;
    const elapsed = secondClock.value - item.startedAt;
    // Quick calls would make the text flicker: after 1500 ms nothing is shown, from 2000 ms on the
    // elapsed time.
    return elapsed < 2000 ? null : elapsedText(elapsed);
  }
  // Counts of zero are dropped, so three added and no removed lines read "+3". Failed edits skip
  // this and show their error outcome instead.
  if (result.detail && !result.isError) {
    const { added, removed } = changeOf(result.detail);
    return (
      <>
        {added > 0 && <span class="added">+{added}</span>}
        {removed > 0 && <span class="removed"> −{removed}</span>}
      </>
    );
  }
  const outcome = outcomeText(item.name, result);
  return result.isError ? <span class="removed">{outcome}</span> : outcome;
}

/**
 * Content is chosen by precedence: an area that claims the item, then a plan, then questions, and
 * last the change or plain output. Previews are listed only in that last case.
 */
function ToolInside({ session, item }: { session: Session; item: ToolItem }) {
  const { areas } = useWorkbench();
  // The first area whose `shows` accepts the item wins, so the order of the areas decides between
  // two that would both take it.
  const own = areas.find((area): area is StepArea => area.kind === "step" && area.shows(item));
  const result = item.result.value;
  const family = toolFamily(item.name);
  const command = hiddenCommand(item);
  const questions = questionsOf(item);
  // Only shell output is passed through settledTerminalText; other tools' output is shown as it
  // came.
  const output = family === "shell" ? settledTerminalText(result?.output ?? "") : result?.output;
  const plan = family === "todo" ? planFromTodoOutput(result?.output) : null;
  const args = argumentsText(item);
  if (own) return <Loaded load={own.load} props={{ session, item }} />;
  // Shown as it was at this step; the console shows the present plan.
  if (plan) return <PlanSteps steps={plan} isRunning={false} />;
  if (questions.length > 0) {
    return (
      <>
        <AnsweredQuestions questions={questions} />
        {result?.isError && <pre class="output">{result.output}</pre>}
      </>
    );
  }
  // An empty output is explained in words: still being read if it was left out, otherwise no
  // output. Before there is a result, only the command or arguments appear.
  return (
    <>
      {result?.detail ? (
        <ChangeView
          detail={{ ...result.detail, path: pathIn(session.folder.value, result.detail.path ?? "") }}
        />
      ) : (
        <pre class="output">
          {command && <b>{`${command}\n`}</b>}
          {args && <b>{`${args}\n`}</b>}
          {result ? output || (result.isLeftOut ? codeTexts.reading() : texts.noOutput()) : null}
        </pre>
      )}
      {item.previews.value.map((address) => (
        <p class="preview" key={address}>
          <a href={address} target="_blank" rel="noreferrer" data-inner tabIndex={-1}>
            {address}
          </a>
        </p>
      ))}
    </>
  );
}

export function ThoughtStep({ item }: { item: TextItem }) {
  const { settings } = useWorkbench();
  const isGrowing = item.growing.value;
  // While the thought grows, the row stays closed and cannot be toggled, because LastLines shows
  // the newest text below it.
  const isOpen = !isGrowing && (item.open.value ?? settings.current.value.toolsExpandedByDefault);
  // A recorded span is preferred; otherwise it is worked out from both times, and is 0 if one is
  // missing. Times of 1000 and 1400 give 400 ms, below the 500 needed to name a duration.
  const spanMs = item.spanMs ?? (item.startedAt && item.endedAt ? item.endedAt - item.startedAt : 0);
  const verb = isGrowing
    ? texts.thinking()
    : spanMs >= 500
      ? texts.thoughtFor(spanText(spanMs))
      : texts.thought();
  return (
    <>
      <StepRow
        item={item}
        sign="thought"
        verb={verb}
        isOpen={isOpen}
        toggle={isGrowing ? undefined : () => (item.open.value = !isOpen)}
      >
        <div class="prose thought">
          <Markdown text={item.text.value} />
        </div>
      </StepRow>
      {isGrowing && <LastLines item={item} />}
    </>
  );
}

/** The last lines of the agent's reasoning while it grows. */
function LastLines({ item }: { item: TextItem }) {
  // The text is cut to its last 400 characters before the replacement, so the work stays small
  // however long the reasoning gets. Blank lines are collapsed to fit more of it in.
  return (
    <div class="last-lines">
      <p>
        {item.text.value
          .slice(-400)
          .trim()
          .replace(/\s*\n\s*/g, "\n")}
      </p>
    </div>
  );
}
