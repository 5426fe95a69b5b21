/*
 * Shows the switches for recording runs and the list of recorded ones, or a single run once it is
 * opened. The configuration and the list come in the same answer, and further pages are added on
 * demand. Each request goes through the same action helper, whose problem is shown at the top of
 * the page. Changing a switch or deleting the runs updates the page from the host's answers, not
 * from a guess made here.
 */
import { useEffect, useState } from "preact/hooks";
import type { ExecutionTraceFlags, ExecutionTraceSummary } from "../../../shared/traces/execution-trace.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { minuteClock } from "../../ui/clock.ts";
import { Field, Toggle } from "../../ui/forms/field.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { TaskRow } from "../../ui/forms/task-row.tsx";
import { Icon } from "../../ui/icons.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { elapsedText, momentText } from "../../words/times.ts";
import { texts } from "./texts.ts";
import { Trace } from "./trace.tsx";
import { titleOf } from "./traced-session.ts";
import "./traces.css";

/** The setting for recording runs, and the recorded ones. */
export default function Traces() {
  const { host } = useWorkbench();
  const { run, problem } = useAction();
  // Undefined until the first answer, which keeps the switches and the sentence about an empty
  // list hidden while nothing is known.
  const [config, setConfig] = useState<ExecutionTraceFlags>();
  const [items, setItems] = useState<readonly ExecutionTraceSummary[]>([]);
  const [next, setNext] = useState<number>();
  const [opened, setOpened] = useState<ExecutionTraceSummary>();
  const [isClearing, setClearing] = useState(false);
  const read = (offset = 0) =>
    run(async () => {
      const answer = await host.request("app/executionTrace/list", { offset });
      setConfig(answer.config);
      // Keeps what comes before the offset and replaces the rest. With 20 known runs, offset 20
      // appends a page, reading that page again doesn't double it, and offset 0 starts the list
      // afresh.
      setItems((known) => [...known.slice(0, offset), ...answer.items]);
      // An answer without a next offset hides the button for more.
      setNext(answer.nextOffset);
    });
  // The void drops the promise, because an effect may return only a cleanup function.
  useEffect(() => void read(), []);
  // Takes the configuration from the answer instead of merging the patch, so the switches show
  // what the host reports. If the request fails, they stay as they were.
  const configure = (patch: Partial<ExecutionTraceFlags>) =>
    run(async () => setConfig((await host.request("app/executionTrace/configure", { patch })).config));

  // Comes after all hooks, whose order must be the same in every draw. The list's state stays in
  // this component, so closing the run returns to the pages already loaded.
  if (opened) return <Trace summary={opened} close={() => setOpened(undefined)} />;
  return (
    <>
      <PageTop title={texts.title()} />
      <p class="dim lead">{texts.intro()}</p>
      <Failure message={problem} />
      {config && <Recording config={config} configure={configure} />}
      <h2 class="heading-actions">
        <span class="grow">{texts.recorded()}</span>
        {items.length > 0 && (
          <button type="button" class="button" onClick={() => setClearing(true)}>
            {texts.clear()}
          </button>
        )}
      </h2>
      {config && items.length === 0 && <p class="dim">{texts.none()}</p>}
      <ul>
        {items.map((item) => (
          <Run key={item.traceId} item={item} open={() => setOpened(item)} />
        ))}
      </ul>
      {next !== undefined && (
        <div class="actions">
          <button type="button" class="button" onClick={() => read(next)}>
            {texts.more()}
          </button>
        </div>
      )}
      {isClearing && (
        <Question
          title={texts.clearTitle()}
          close={() => setClearing(false)}
          yes={texts.clearNow()}
          act={async () => {
            // The list is read again only if the deletion gave a truthy result. That read starts
            // at offset 0 and so replaces the runs shown; it isn't awaited, so the question
            // doesn't wait for it.
            if (await run(() => host.request("app/executionTrace/clear"))) void read();
          }}
        >
          <p>{texts.clearDetail()}</p>
        </Question>
      )}
    </>
  );
}

interface RecordingProps {
  config: ExecutionTraceFlags;
  configure: (patch: Partial<ExecutionTraceFlags>) => void;
}

/**
 * The two switches for content appear only while recording is on. Each switch sends a patch with
 * its own flag alone, so it can't overwrite the others with old values.
 */
function Recording({ config, configure }: RecordingProps) {
  return (
    <>
      <Field label={texts.record()}>
        {(id) => <Toggle labelledBy={id} isOn={config.enabled} turn={(enabled) => configure({ enabled })} />}
      </Field>
      {config.enabled && (
        <>
          <Field label={texts.prompts()}>
            {(id) => (
              <Toggle
                labelledBy={id}
                isOn={config.capturePrompts}
                turn={(capturePrompts) => configure({ capturePrompts })}
              />
            )}
          </Field>
          <Field label={texts.bodies()} help={texts.bodiesHelp()}>
            {(id) => (
              <Toggle
                labelledBy={id}
                isOn={config.captureBodies}
                turn={(captureBodies) => configure({ captureBodies })}
              />
            )}
          </Field>
        </>
      )}
    </>
  );
}

function Run({ item, open }: { item: ExecutionTraceSummary; open: () => void }) {
  const workbench = useWorkbench();
  // A run without a recorded outcome is treated as unknown, so the lookup of its text below finds
  // an entry.
  const { startedAt, model, outcome = "unknown", eventCount, durationMs } = item;
  const name = titleOf(workbench, item);
  // Tested against undefined because 0 is a valid duration and still has to be formatted.
  const duration = durationMs === undefined ? undefined : elapsedText(durationMs);
  // A successful run has an empty outcome and a run may lack a model; both are filtered out before
  // the parts are joined.
  const state = [
    momentText(Date.parse(startedAt), minuteClock.value),
    texts.outcomes[outcome](),
    model && workbench.models.nameOf(model),
    texts.events(eventCount),
  ];
  return (
    <TaskRow
      name={name}
      mark={outcome === "error" ? "failed" : "idle"}
      state={state.filter(Boolean).join(" · ")}
    >
      <button
        type="button"
        class="button"
        aria-label={[name, duration].filter(Boolean).join(", ")}
        onClick={open}
      >
        {duration && <span class="number">{duration}</span>}
        <Icon name="right" />
      </button>
    </TaskRow>
  );
}
