/*
 * Draws the session's state as one line and passes the person's actions on to the conversation.
 * RunState always shows a mark and a text, while the parts behind them each decide from the
 * session's signals whether they have anything to show and otherwise render nothing. The figures
 * are derived from the session and not stored here. Carrying out a plan goes by way of the
 * session's writing, which must be complete before it is sent.
 */
import { useComputed } from "@preact/signals";
import { CLOUD_FOLDER } from "../../../../shared/places/place.ts";
import { numberText } from "../../../language.ts";
import type { Session } from "../../../store/session/session.ts";
import { hasPlan } from "../../../store/session/turn.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { isWithin, joinWritings, NOTHING_WRITTEN } from "../../../store/writing/writing.ts";
import { changeOf } from "../../../text/change.ts";
import { secondClock } from "../../../ui/clock.ts";
import { Icon } from "../../../ui/icons.tsx";
import { chordText } from "../../../ui/keyboard/chords.ts";
import { Mark } from "../../../ui/mark.tsx";
import { Popup } from "../../../ui/surfaces/popup.tsx";
import { elapsedText } from "../../../words/times.ts";
import { stateOf } from "../session-state.ts";
import { PlanSteps } from "./plan-steps.tsx";
import { texts } from "./texts.ts";

/**
 * Only spells out the shortcut in the button's title; nothing in this component listens for the
 * keys.
 */
const STOP_CHORD = "CmdOrCtrl+.";

/** The first line of the console: what the agent does, and its progress. */
export function RunState({ session }: { session: Session }) {
  const { conversation, sessions } = useWorkbench();
  const { mark, label } = stateOf(session, sessions);
  // Kept apart from the mark, which can say "runs" when this is false. Either is enough for the
  // stop button, but the elapsed time needs this status and a start time.
  const isRunning = session.status.value === "running";
  return (
    <>
      <Mark state={mark} />
      {/* Before the text, so that the button does not move when the text changes. */}
      {(isRunning || mark === "runs") && (
        <button
          type="button"
          class="button stop"
          title={`${texts.stop()} (${chordText(STOP_CHORD)})`}
          onClick={() => conversation.stop(session)}
        >
          <Icon name="stop" />
          {texts.stop()}
        </button>
      )}
      <span class="cut">{session.compacting.value ? texts.compacting() : label}</span>
      {isRunning && session.startedAt.value !== null && <Elapsed since={session.startedAt.value} />}
      <span class="grow" />
      <ImplementPlan session={session} />
      <PlanProgress session={session} />
      <ChangedFiles session={session} />
      <ContextMeter session={session} />
    </>
  );
}

/**
 * A component of its own, so that a tick of the clock renders only this text again and not the
 * whole line.
 */
const Elapsed = ({ since }: { since: number }) => (
  <span class="number faint">&nbsp;· {elapsedText(secondClock.value - since)}</span>
);

/** The button that carries out a plan, shown after a turn in plan mode. */
function ImplementPlan({ session }: { session: Session }) {
  const { conversation } = useWorkbench();
  // Only the latest turn counts: once another turn without a plan follows, the button is gone.
  const last = session.turns.value.at(-1);
  if (!last || !hasPlan(last) || session.status.value === "running") return null;
  return (
    <button
      type="button"
      class="button quiet"
      onClick={() => {
        // Begun before the request is sent, but not awaited, so the lines below run without
        // waiting for its promise.
        void conversation.setModes(session, { mode: "build" });
        // What the person has written below the plan changes it, so the agent must have it from the start.
        const request = { ...NOTHING_WRITTEN, text: texts.implementPlanPrompt() };
        const written = session.writing.peek();
        // The request is there already if it could not begin before.
        const whole = isWithin(written, request) ? written : joinWritings([request, written]);
        // Sending is given only the session, so the text and the intent have to be in its writing
        // by then. With "use tabs" in the field, the request comes first and "use tabs" after it.
        session.writing.value = { ...whole, intent: "implement-plan" };
        void conversation.send(session);
      }}
    >
      {texts.implementPlan()}
    </button>
  );
}

function PlanProgress({ session }: { session: Session }) {
  const steps = session.plan.value;
  if (steps.length === 0) return null;
  // An active step doesn't count as done: with two finished, one active and two open, the label
  // gets 2 of 5.
  const done = steps.filter(({ status }) => status === "done").length;
  return (
    <Popup label={texts.planProgress(done, steps.length)}>
      {() => (
        <>
          <p>{texts.plan()}</p>
          <PlanSteps steps={steps} isRunning={session.status.value === "running"} />
        </>
      )}
    </Popup>
  );
}

/** The number of files changed by the latest turn, which opens them. */
function ChangedFiles({ session }: { session: Session }) {
  const { areas, layout } = useWorkbench();
  const changes = useComputed(() => {
    const turn = session.turns.value.at(-1);
    // A turn that was undone counts as having changed nothing, which hides the figures.
    const items = turn && !turn.isUndone.value ? turn.items.value : [];
    // A tool that has no result yet, or one without details, adds nothing.
    const details = items.flatMap((item) => (item.kind === "tool" ? (item.result.value?.detail ?? []) : []));
    const sum = (count: "added" | "removed") =>
      details.reduce((total, detail) => total + changeOf(detail)[count], 0);
    // Files are counted by distinct path, but lines are summed over all edits. Two edits of a.ts
    // with +3 −1 and +2, and one of b.ts with +1, give 2 files, +6 and −1.
    return {
      files: new Set(details.map(({ path }) => path)).size,
      added: sum("added"),
      removed: sum("removed"),
    };
  });
  const { files, added, removed } = changes.value;
  if (files === 0) return null;
  const figures = (
    <>
      {texts.files(files)}
      {added > 0 && <span class="added">+{added}</span>}
      {removed > 0 && <span class="removed">−{removed}</span>}
    </>
  );
  // The panel may not be offered for this session. The figures then remain as plain text, without
  // a button that would lead nowhere.
  const panel = areas.find((area) => area.kind === "panel" && area.id === "changes" && area.offered(session));
  if (panel?.kind !== "panel") return <span class="changed">{figures}</span>;
  return (
    <button
      type="button"
      class="button changed"
      title={panel.title()}
      onClick={() => {
        layout.panel.value = panel.id;
      }}
    >
      {figures}
    </button>
  );
}

function ContextMeter({ session }: { session: Session }) {
  const { conversation } = useWorkbench();
  const usage = session.usage.value;
  // A limit of zero would make the division below meaningless, so there is no meter without a
  // positive one.
  if (!usage || usage.contextLimit <= 0) return null;
  // 50,000 of 200,000 tokens give 25%. At 230,000 the result would be 115%, so it is capped to
  // keep the bar within its frame; the popup still shows the real numbers.
  const percent = Math.min(100, Math.round((usage.inputTokens / usage.contextLimit) * 100));
  return (
    <Popup
      name={texts.contextUsed(percent)}
      label={
        <>
          <span class="meter">
            <i style={{ width: `${percent}%` }} />
          </span>
          {percent}%
        </>
      }
    >
      {(close) => (
        <>
          <p>{texts.context()}</p>
          <dl class="figures">
            <dt>{texts.lastCall()}</dt>
            <dd>{numberText(usage.inputTokens)}</dd>
            <dt>{texts.modelLimit()}</dt>
            <dd>{numberText(usage.contextLimit)}</dd>
            {usage.totalTokens !== undefined && (
              <>
                <dt>{texts.wholeSession()}</dt>
                <dd>{numberText(usage.totalTokens)}</dd>
              </>
            )}
          </dl>
          {session.folder.value !== CLOUD_FOLDER && (
            <button
              type="button"
              class="menu-item"
              data-stop
              tabIndex={-1}
              disabled={session.status.value === "running" || session.compacting.value}
              onClick={() => {
                // The popup closes at once and doesn't wait for the compacting to end.
                close();
                void conversation.compact(session);
              }}
            >
              {texts.compact()}
            </button>
          )}
        </>
      )}
    </Popup>
  );
}
