import { useLayoutEffect, useRef, useState } from "preact/hooks";
import type { ScheduledTask } from "../../../shared/schedules/scheduled-tasks.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { NOTHING_WRITTEN } from "../../store/writing/writing.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Field, Toggle } from "../../ui/forms/field.tsx";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { ModelMenu, PermissionMenu } from "../../ui/forms/run-choices.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { PlaceChoice } from "./place-choice.tsx";
import { RunList } from "./run-list.tsx";
import type { ScheduleList } from "./state.ts";
import { type Change, draftOf, inputOf, nameFrom, newDraft, type TaskDraft } from "./task-draft.ts";
import { texts } from "./texts.ts";
import { TimeChoice } from "./time-choice.tsx";

interface FormProps {
  list: ScheduleList;
  /** Absent for a new one. */
  known?: ScheduledTask;
}

/** Under which name the prompt of a new task outlives the window. */
const KEPT = "new task";

/** A task as it is written, and what became of it so far. */
export function TaskForm({ list, known }: FormProps) {
  const { go, host, layout, projects, settings } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const key = known?.id ?? "";
  const saved = () =>
    known
      ? draftOf(known)
      : newDraft({
          projectPath: projects.recent.peek()[0] ?? null,
          permissionMode: settings.current.peek().permissionMode,
          prompt: layout.draftOf(KEPT).text,
        });
  const [draft, setDraft] = useState(() => list.drafts.get(key) ?? saved());
  /** Somebody else changed it while this was being written. */
  const [isOutdated, setOutdated] = useState(false);
  const set = (next: TaskDraft) => {
    list.drafts.set(key, next);
    if (!known) layout.keepDraft(KEPT, { ...NOTHING_WRITTEN, text: next.prompt });
    setDraft(next);
  };
  const change: Change = (part) => set({ ...draft, ...part });
  const leave = () => go.toTab("schedules");
  const forget = () => {
    list.drafts.delete(key);
    if (!known) layout.keepDraft(KEPT, NOTHING_WRITTEN);
    leave();
  };
  const save = async () => {
    const isSaved = await run(async () => {
      await host.request("app/schedules/save", { input: inputOf(draft, known) });
      await list.read();
    });
    if (isSaved) return forget();
    await list.read();
    const current = list.tasks.peek()?.find(({ id }) => id === known?.id);
    if (!current || current.revision === draft.revision) return;
    // Now that they know, whoever saves once more means it.
    set({ ...draft, revision: current.revision });
    setOutdated(true);
  };
  const prompt = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    if (!known) prompt.current?.focus();
  }, []);
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
      <PageTop title={known?.name ?? texts.add()} up={{ title: texts.title(), go: leave }} />
      {known?.completedAt !== undefined && <p class="dim lead">{texts.isDone()}</p>}
      <label class="wide-field">
        {texts.prompt()}
        <textarea
          ref={prompt}
          class="text-field"
          rows={4}
          required
          placeholder={texts.promptHint()}
          value={draft.prompt}
          onInput={(event) => change({ prompt: event.currentTarget.value })}
        />
      </label>
      <Field label={texts.name()}>
        {(id) => (
          <input
            class="text-field"
            autocomplete="off"
            maxLength={200}
            aria-labelledby={id}
            placeholder={nameFrom(draft.prompt)}
            value={draft.name}
            onInput={(event) => change({ name: event.currentTarget.value })}
          />
        )}
      </Field>
      {known && known.completedAt === undefined && (
        <Field label={texts.isOn()}>
          {(id) => <Toggle labelledBy={id} isOn={draft.enabled} turn={(enabled) => change({ enabled })} />}
        </Field>
      )}
      {known?.completedAt === undefined && (
        <>
          <h2>{texts.when()}</h2>
          <TimeChoice draft={draft} change={change} {...(known && { known })} />
        </>
      )}
      <h2>{texts.how()}</h2>
      <PlaceChoice draft={draft} change={change} isFixed={known?.targetSessionId !== undefined} />
      <Field label={texts.model()}>
        {() => <ModelMenu class="quiet" chosen={draft.model} choose={(model) => change({ model })} />}
      </Field>
      <Field label={texts.permissions()} help={texts.permissionsHelp()}>
        {() => (
          <PermissionMenu
            class="quiet"
            chosen={draft.permissionMode}
            choose={(permissionMode) => change({ permissionMode })}
          />
        )}
      </Field>
      {problem && (
        <div class="problem" role="alert">
          <p>{problem}</p>
          {isOutdated && (
            <button
              type="button"
              class="button"
              onClick={() =>
                void run(async () => {
                  set(saved());
                  setOutdated(false);
                })
              }
            >
              {texts.reload()}
            </button>
          )}
        </div>
      )}
      <div class="actions finish">
        {known && <Delete task={known} deleted={forget} />}
        <span class="grow" />
        <button type="button" class="button quiet" onClick={forget}>
          {texts.cancel()}
        </button>
        <button type="submit" class="button main" disabled={isBusy}>
          {texts.save()}
        </button>
      </div>
      {known && <RunList runs={list.runs.value.filter(({ taskId }) => taskId === known.id)} />}
    </form>
  );
}

function Delete({ task, deleted }: { task: ScheduledTask; deleted: () => void }) {
  const { host } = useWorkbench();
  const { run, problem } = useAction();
  const [isAsking, setAsking] = useState(false);
  const { id, revision, name } = task;
  const remove = async () => {
    if (await run(() => host.request("app/schedules/delete", { id, revision }))) deleted();
  };
  return (
    <>
      <button type="button" class="button" onClick={() => setAsking(true)}>
        {texts.delete()}
      </button>
      <Failure message={problem} />
      {isAsking && (
        <Question
          title={texts.deleteTitle(name)}
          close={() => setAsking(false)}
          yes={texts.deleteNow()}
          act={() => void remove()}
        >
          <p>{texts.deleteDetail()}</p>
        </Question>
      )}
    </>
  );
}
