import type { ReadonlySignal } from "@preact/signals";
import { useComputed } from "@preact/signals";
import { type ComponentChild, Fragment } from "preact";
import { useId, useRef, useState } from "preact/hooks";
import { isAboutConnectors } from "../../../../shared/connectors/missing-connectors.ts";
import { isCustomModel } from "../../../../shared/models/harness-provider.ts";
import { isRemoteCwd } from "../../../../shared/sessions/remote-target.ts";
import { drawableError } from "../../../../shared/text/error-message.ts";
import { SignInButton } from "../../../pieces/sign-in-button.tsx";
import { isSignedIn } from "../../../store/account/settings.ts";
import { runOf } from "../../../store/session/delegated-run.ts";
import type { Session } from "../../../store/session/session.ts";
import { type Item, isCutOff, type NoteItem, type TextItem, type Turn } from "../../../store/session/turn.ts";
import { useWorkbench, type Workbench } from "../../../store/workbench.ts";
import { Markdown } from "../../../text/markdown.tsx";
import { Mark } from "../../../ui/mark.tsx";
import { spanText } from "../../../words/times.ts";
import { drawnAs } from "../find/places.ts";
import { texts as codeTexts } from "../texts.ts";
import { RunStep } from "./delegation/run-step.tsx";
import { drivesWorkflow, workflowOf } from "./delegation/workflow-view.ts";
import { RequestPictures, RequestStrip } from "./request.tsx";
import { HOOK_TOOL } from "./steps/hook-text.ts";
import { ChoreStep, StepRow, ThoughtStep, ToolStep } from "./steps/step.tsx";
import { texts } from "./texts.ts";
import { type Block, blocksOf, hasFailed, isStep, mayHaveChangedFiles, workDone } from "./work.ts";

/** More items at once would only be scrolled past. */
const SHOWN_AT_ONCE = 100;

export function TurnView({ session, turn }: { session: Session; turn: Turn }) {
  const id = useId();
  // If the host ended during a turn, the turn has no recorded end.
  const isUnanswered = useComputed(() => {
    const last = turn.items.value.at(-1);
    if (last?.kind === "answer" && last.isCutOff) return true;
    if (!turn.request || turn.endedAt !== undefined || !isCutOff(last)) return false;
    // An earlier turn has no recorded end either when the person wrote into it, but then all its steps have results.
    return session.turns.value.at(-1) === turn
      ? session.status.value === "idle"
      : turn.items.value.some(isInterrupted);
  });
  return (
    <section class="turn" aria-labelledby={id} data-turn={turn.request?.turnIndex}>
      {turn.request ? (
        <RequestStrip id={id} session={session} request={turn.request} />
      ) : (
        <h2 id={id} class="hidden-text">
          {codeTexts.earlierWork()}
        </h2>
      )}
      {turn.request && <RequestPictures request={turn.request} />}
      <Blocks session={session} turn={turn} />
      {turn.isUndone.value && <Undone turn={turn} />}
      {isUnanswered.value && (
        <p class="note">{turn.items.value.some(isInterrupted) ? texts.interrupted() : texts.unanswered()}</p>
      )}
    </section>
  );
}

/** Not shown for requests for which the agent only read. */
function Undone({ turn }: { turn: Turn }) {
  if (!turn.items.value.some(mayHaveChangedFiles)) return null;
  return (
    <p class="note" role="status">
      {texts.undone()}
    </p>
  );
}

/** Those whose steps were not folded when they were last drawn, also before the person looked at another session. */
const spread = new WeakSet<Turn>();

export function Blocks({ session, turn }: { session: Session; turn: Turn }) {
  const blocks = useComputed(() => {
    // Not folded under the eyes of a person who reads further up when the run ends, but once they have gone to the end
    // and written the next request.
    const isRead = spread.has(turn) && session.turns.value.includes(turn) && !session.atEnd.peek();
    const isSpread = turn.running.value || isRead;
    if (isSpread) spread.add(turn);
    else spread.delete(turn);
    return blocksOf(turn, isSpread);
  });
  const newestEdit = useComputed(() => turn.items.value.findLast(isEdit) ?? null);
  const found = useComputed(() =>
    session.found.value?.turn === turn ? session.found.value.item : undefined,
  );
  return (
    <Newest
      of={blocks.value}
      identity={(block) => (block.kind === "work" ? block.items[0] : block.item)}
      isWanted={(block) =>
        block.kind === "work" ? block.items.some((item) => item === found.value) : block.item === found.value
      }
    >
      {(block) => {
        if (block.kind === "answer") return <Answer item={block.item} />;
        if (block.kind === "note") return <NoteLine session={session} turn={turn} item={block.item} />;
        return <Work session={session} turn={turn} work={block} newestEdit={newestEdit} found={found} />;
      }}
    </Newest>
  );
}

const isInterrupted = (item: Item) =>
  item.kind === "tool"
    ? item.result.value === null && !item.isRefused.value
    : item.kind === "answer" && item.isCutOff === true;

const isEdit = (item: Item) => item.kind === "tool" && item.result.value?.detail !== undefined;

interface NewestProps<T extends object> {
  of: readonly T[];
  /** An object that stays the same while the element changes, so that it keeps its place on the screen. */
  identity: (one: T) => object | undefined;
  /** Whether the element has to be rendered however far up it is. */
  isWanted: (one: T) => boolean;
  children: (one: T) => ComponentChild;
}

/** The last of many elements, and a button that shows earlier ones. */
function Newest<T extends object>({ of: all, identity, isWanted, children: draw }: NewestProps<T>) {
  const [shown, setShown] = useState(SHOWN_AT_ONCE);
  const before = Math.max(0, all.length - shown);
  const wanted = before > 0 ? all.findIndex(isWanted) : -1;
  const hidden = wanted < 0 ? before : Math.min(before, wanted);
  return (
    <>
      {hidden > 0 && (
        <button
          type="button"
          class="button earlier"
          data-stop
          tabIndex={-1}
          onClick={() => setShown(shown + 4 * SHOWN_AT_ONCE)}
        >
          {texts.earlierSteps(hidden)}
        </button>
      )}
      {all.slice(hidden).map((one) => (
        <Fragment key={identity(one)}>{draw(one)}</Fragment>
      ))}
    </>
  );
}

interface WorkProps {
  session: Session;
  turn: Turn;
  work: Extract<Block, { kind: "work" }>;
  newestEdit: ReadonlySignal<Item | null>;
  found: ReadonlySignal<Item | undefined>;
}

function Work({ session, turn, work, newestEdit, found }: WorkProps) {
  const { settings } = useWorkbench();
  const { items, spanMs } = work;
  const staysInSight = (item: Item) => hasFailed(item, turn) || isUnfinished(session, turn, item);
  const isFolded = work.isFolded && !items.every(staysInSight);
  // A block in which the person has opened something stays open when the turn ends, and also after that is closed.
  const isHeld = useRef(false);
  isHeld.current ||=
    isFolded && items.some((item) => "open" in item && item.open.value === true && !staysInSight(item));
  const isOpen =
    !isFolded || (turn.open.value ?? (settings.current.value.toolsExpandedByDefault || isHeld.current));
  const toggle = () => {
    turn.open.value = !isOpen;
  };
  return (
    <div class="work">
      {isFolded && (
        <StepRow
          sign="right"
          verb={spanMs ? texts.workedFor(spanText(spanMs)) : texts.worked()}
          outcome={deedsText(items)}
          isOpen={isOpen}
          toggle={toggle}
        />
      )}
      <Newest
        of={isOpen ? items : items.filter(staysInSight)}
        identity={(item) => item}
        isWanted={(item) => item === found.value}
      >
        {(item) => (
          <Step session={session} turn={turn} item={item} isNewestEdit={item === newestEdit.value} />
        )}
      </Newest>
    </div>
  );
}

/**
 * Whether a subagent of this turn is still at work, which is possible after the turn's end, or has ended without a
 * result.
 */
function isUnfinished(session: Session, turn: Turn, item: Item): boolean {
  if (item.kind === "tool" && drivesWorkflow(item)) {
    const { cells } = workflowOf(item, turn, session.runs.value.values());
    return Object.values(cells).some((stage) => stage.some(({ run }) => run.status === "interrupted"));
  }
  const run = runOf(session, turn, item);
  if (!run) return false;
  // The agent has said that a run in the background goes on. Quitting stops it, too.
  return run.status === "cancelled" ? run.mode === "background" : run.status !== "completed";
}

function deedsText(items: readonly Item[]): string {
  const { reads, searches, edits, commands, others } = workDone(items);
  const parts = [
    reads && texts.did.reads(reads),
    searches && texts.did.searches(searches),
    edits && texts.did.edits(edits),
    commands && texts.did.commands(commands),
  ].filter((part) => typeof part === "string");
  if (parts.length === 0) return texts.did.others(items.filter(isStep).length);
  return [...parts, ...(others > 0 ? [texts.did.more(others)] : [])].join(" · ");
}

interface StepProps {
  session: Session;
  turn: Turn;
  item: Item;
  isNewestEdit: boolean;
}

function Step({ session, turn, item, isNewestEdit }: StepProps) {
  switch (item.kind) {
    case "tool":
      return <ToolStep session={session} turn={turn} item={item} isNewestEdit={isNewestEdit} />;
    case "thought":
      return <ThoughtStep item={item} />;
    case "run": {
      const run = runOf(session, turn, item);
      return run ? <RunStep session={session} run={run} open={item.open} /> : null;
    }
    case "chore":
      return <ChoreStep item={item} />;
    case "answer":
      return (
        <div ref={drawnAs(item)} class="prose remark">
          <Markdown text={item.text.value} />
        </div>
      );
    case "note":
      return null;
  }
}

function Answer({ item }: { item: TextItem }) {
  const isGrowing = item.growing.value;
  return (
    <div
      ref={drawnAs(item)}
      class={`prose answer${isGrowing ? " growing" : ""}${item.synthetic ? " synthetic" : ""}`}
      data-stop
      tabIndex={-1}
    >
      <Markdown text={item.text.value} growing={isGrowing} />
    </div>
  );
}

function NoteLine({ session, turn, item: { note } }: { session: Session; turn: Turn; item: NoteItem }) {
  const workbench = useWorkbench();
  switch (note.type) {
    case "cancelled":
      return <p class="note">{texts.cancelled()}</p>;
    case "compacted":
      return <p class="note">{texts.compacted(note.before, note.after)}</p>;
    case "compaction-failed":
      return (
        <p class="problem">
          {texts.compactionFailed()} {drawableError(note.message)}
        </p>
      );
    case "failed":
    case "error": {
      if (note.type === "error" && wasSaidBefore(session, turn, note.message)) return null;
      const remedy = remedyFor(note.message, workbench, session, turn);
      return (
        <div class="problem" role="alert">
          <Mark state="failed" />
          <p>
            {note.type === "failed" && <strong>{texts.runFailed()}</strong>} {drawableError(note.message)}
          </p>
          {remedy === "sign-in" && <SignInButton />}
          {remedy && remedy !== "sign-in" && (
            <button type="button" class="button" onClick={() => workbench.go.toTab("settings", remedy.page)}>
              {remedy.name}
            </button>
          )}
        </div>
      );
    }
  }
}

/**
 * Whether an earlier turn already had this message. Errors that repeat in every turn without ending it, such as a
 * missing connector, are shown once.
 */
function wasSaidBefore(session: Session, turn: Turn, message: string): boolean {
  const turns = session.turns.value;
  return turns
    .slice(0, turns.indexOf(turn))
    .some(({ items }) =>
      items.value.some(
        (item) => item.kind === "note" && item.note.type === "error" && item.note.message === message,
      ),
    );
}

/** What the person can do about an error: sign in, or see a page of the settings. */
function remedyFor(
  message: string,
  { sessions, settings }: Workbench,
  session: Session,
  turn: Turn,
): { page: string; name: string } | "sign-in" | undefined {
  const isOfHook = turn.items.value.some(
    (item) => item.kind === "tool" && item.name === HOOK_TOOL && message.includes(String(item.args.plugin)),
  );
  if (isOfHook) return { page: "plugins", name: texts.seePlugin() };
  if (isAboutConnectors(message)) {
    // The agent on a remote host has its own, which were transferred there.
    return isRemoteCwd(session.folder.value)
      ? { page: "remote", name: texts.seeHosts() }
      : { page: "connectors", name: texts.seeConnectors() };
  }
  // The person's own models need no account but a key of their own.
  if (isCustomModel(sessions.metaOf(session)?.model ?? "")) {
    return { page: "models", name: texts.seeProviders() };
  }
  return isSignedIn(settings.current.value) ? undefined : "sign-in";
}
