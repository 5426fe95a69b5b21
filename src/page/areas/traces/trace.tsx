/*
 * Shows one recorded run: its facts, a bar dividing the time among model, tools and rest, and a
 * list of steps that can be opened. The events are read page by page when the run is shown and
 * turned into spans once. Shares and Steps both draw from those spans and the same total, so the
 * bar and the lanes describe the same run.
 */
import { useEffect, useState } from "preact/hooks";
import type { ExecutionTraceEvent, ExecutionTraceSummary } from "../../../shared/traces/execution-trace.ts";
import type { Host } from "../../host/bridge.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { minuteClock } from "../../ui/clock.ts";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { useRoving } from "../../ui/keyboard/roving.ts";
import { elapsedText, momentText, spanText } from "../../words/times.ts";
import { type Span, sharesOf, spansOf } from "./spans.ts";
import { texts } from "./texts.ts";
import { sessionOf, titleOf } from "./traced-session.ts";

/**
 * Sent as the limit of each request. If every page is full, the loop in readEvents stops after 30
 * requests.
 */
const PAGE = 100;
/** Each page needs a request, and more events than this are hardly readable. */
const MOST_EVENTS = 3000;

interface TraceProps {
  summary: ExecutionTraceSummary;
  close: () => void;
}

/** One run: what took the time, and then all steps. */
export function Trace({ summary, close }: TraceProps) {
  const workbench = useWorkbench();
  const { go, host, models } = workbench;
  const { run, problem } = useAction();
  // Undefined until the events have been read, so the sentence about missing steps doesn't appear
  // during loading. An empty list means that the reading finished and gave no steps.
  const [spans, setSpans] = useState<readonly Span[]>();
  const { traceId, startedAt, model, durationMs } = summary;
  // Undefined when the session is no longer known; the button that opens it is then left out.
  const session = sessionOf(workbench, summary);
  useEffect(() => {
    // The spans are set only after all pages have arrived, so a failed request shows no partial
    // list.
    void run(async () => setSpans(spansOf(await readEvents(host, traceId))));
  }, [traceId]);
  // A summary without a duration falls back to the end of the last span, and to 0 while there are
  // none.
  const total = durationMs ?? spans?.at(-1)?.to ?? 0;
  // A missing model leaves a falsy entry, which is filtered out before joining so that no empty
  // separator remains.
  const facts = [
    momentText(Date.parse(startedAt), minuteClock.value),
    model && models.nameOf(model),
    elapsedText(total),
  ];
  return (
    <div class="trace">
      <PageTop title={titleOf(workbench, summary)} up={{ title: texts.title(), go: close }}>
        {session && (
          <button type="button" class="button" onClick={() => go.toSession(session.id)}>
            {texts.openSession()}
          </button>
        )}
      </PageTop>
      <p class="dim lead">{facts.filter(Boolean).join(" · ")}</p>
      {summary.truncated && <p class="dim lead">{texts.incomplete()}</p>}
      <Failure message={problem} />
      {spans?.length === 0 && <p class="dim">{texts.noSteps()}</p>}
      {spans && spans.length > 0 && (
        <>
          <Shares spans={spans} total={total} />
          <Steps spans={spans} total={Math.max(total, 1)} />
        </>
      )}
    </div>
  );
}

async function readEvents(host: Host, traceId: string): Promise<ExecutionTraceEvent[]> {
  const events: ExecutionTraceEvent[] = [];
  // The pages are read one after another because each answer gives the offset of the next. An
  // answer without an offset ends the loop, and so does an offset of 3000 or more, even if the
  // host has further events.
  for (let offset: number | undefined = 0; offset !== undefined && offset < MOST_EVENTS; ) {
    const page: { events: ExecutionTraceEvent[]; nextOffset?: number } = await host.request(
      "app/executionTrace/read",
      { traceId, offset, limit: PAGE },
    );
    events.push(...page.events);
    offset = page.nextOffset;
  }
  return events;
}

function Shares({ spans, total }: { spans: readonly Span[]; total: number }) {
  const { model, tools, rest } = sharesOf(spans, total);
  // Feeds both the bar and the legend. The kind is also the class of the coloured pieces, so a new
  // name needs a change in the stylesheet. The times serve directly as growth factors: 1400, 2000
  // and 600 share the spare width as 7 to 10 to 3.
  const shares = [
    ["model", texts.model(), model],
    ["tools", texts.tools(), tools],
    ["rest", texts.rest(), rest],
  ] as const;
  return (
    <>
      <div class="shares" aria-hidden="true">
        {shares.map(([kind, , time]) => (
          <i key={kind} class={kind} style={{ flexGrow: time }} />
        ))}
      </div>
      <ul class="legend">
        {shares.map(([kind, name, time]) => (
          <li key={kind}>
            <i class={kind} aria-hidden="true" /> {name} <b>{tookText(time)}</b>
          </li>
        ))}
      </ul>
    </>
  );
}

function Steps({ spans, total }: { spans: readonly Span[]; total: number }) {
  // Holds the span object and compares it by identity, which works because the spans stay the same
  // objects between draws. Pressing the chosen step again clears it.
  const [chosen, setChosen] = useState<Span>();
  const list = useRoving<HTMLDivElement>();
  const nameOf = (span: Span) =>
    span.kind === "tool" ? texts.tool(span.name) : span.isRepeated ? texts.modelAgain() : texts.model();
  // Trace passes a total of at least 1, so this never divides by zero. In a run of 4000, a step
  // from 1000 to 3000 starts at 25% and is 50% wide.
  const percent = (time: number) => `${(100 * time) / total}%`;
  return (
    <>
      <div class="steps" ref={list}>
        {spans.map((span, index) => (
          <button
            type="button"
            key={index}
            data-stop
            tabIndex={-1}
            aria-pressed={span === chosen}
            onClick={() => setChosen(span === chosen ? undefined : span)}
          >
            <span class="cut">{nameOf(span)}</span>
            <span class="lane">
              <i
                class={`${span.kind}${span.hasFailed ? " failed" : ""}`}
                style={{ left: percent(span.from), width: percent(span.to - span.from) }}
              />
            </span>
            <span class="number">{tookText(span.to - span.from)}</span>
          </button>
        ))}
      </div>
      {chosen && (
        <div class="inner">
          <p class="dim">
            {[
              nameOf(chosen),
              chosen.kind === "tool" && chosen.name,
              chosen.firstOutputMs !== undefined && texts.firstOutput(tookText(chosen.firstOutputMs)),
            ]
              .filter(Boolean)
              .join(" · ")}
          </p>
          {chosen.hasFailed && <p class="removed">{texts.failed()}</p>}
          {chosen.texts.map((text, index) => (
            <pre key={index}>{text}</pre>
          ))}
          {chosen.texts.length === 0 && <p class="faint">{texts.notSaved()}</p>}
          {chosen.texts.length > 0 && chosen.isCut && <p class="faint">{texts.cut()}</p>}
        </div>
      )}
    </>
  );
}

/** Most tools take less than a second, so milliseconds are shown. */
const tookText = (ms: number) => (ms < 1000 ? `${Math.round(ms)} ms` : spanText(ms));
