/*
 * Shows the form that creates or edits a scheduled task, and below it the runs of a known task.
 * The entries live in a kept draft, which starts from the saved task or from defaults, and every
 * field writes back through the same change function. Saving converts the draft to an input, sends
 * it to the host and reads the list again before leaving. If saving fails, the list tells whether
 * the task has a newer revision; the draft then adopts that revision, and the person can save
 * again or reload. Deleting has its own request and error message, but ends in the same way as
 * cancelling.
 */
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import type { ScheduledTask } from "../../../shared/schedules/scheduled-tasks.ts";
import { ModelMenu, PermissionMenu } from "../../pieces/run-choices.tsx";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Field, Toggle } from "../../ui/forms/field.tsx";
import { useKeptForm } from "../../ui/forms/kept-form.ts";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { savedWith } from "../../ui/forms/saved-with.ts";
import { UnsavedNote } from "../../ui/forms/unsaved-note.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { PlaceChoice } from "./place-choice.tsx";
import { RunList } from "./run-list.tsx";
import type { ScheduleList } from "./state.ts";
import { draftOf, inputOf, nameFrom, newDraft } from "./task-draft.ts";
import { texts } from "./texts.ts";
import { TimeChoice } from "./time-choice.tsx";

/**
 * The list serves two purposes: it is read again around a save to find the current revision, and
 * it supplies the past runs.
 */
interface FormProps {
  list: ScheduleList;
  /** Absent for a new task. */
  known?: ScheduledTask;
}

/** The form for a task, with its past runs. */
export function TaskForm({ list, known }: FormProps) {
  const { go, host, layout, panes, projects, settings } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  // Each known task keeps its own entries under its id, while a task that is not saved yet uses
  // one common key.
  const keptAs = known ? `task ${known.id}` : "new task";
  // Proposes the project in the focused pane only if it is among the recent ones, otherwise the
  // first recent one, or null when there are none. The values are peeked, so a later change of
  // focus does not render the form again.
  const suggestedFolder = () => {
    const folders = projects.recent.peek();
    const inSight = projects.projectOf(panes.focused.peek().folder.peek());
    return folders.includes(inSight) ? inSight : (folders[0] ?? null);
  };
  const saved = () =>
    known
      ? draftOf(known)
      : newDraft({
          projectPath: suggestedFolder(),
          permissionMode: settings.current.peek().permissionMode,
          // Older drafts of a new task contain only the prompt.
          prompt: layout.draftOf(keptAs).text,
        });
  // The two fields named for a new task get their starting values from the workbench, not from
  // fixed defaults.
  const {
    form: draft,
    isUnsaved,
    change,
    forget,
  } = useKeptForm(keptAs, saved, [], known ? [] : ["projectPath", "permissionMode"]);
  /** The task was changed elsewhere while this form was open. */
  const [isOutdated, setOutdated] = useState(false);
  const leave = () => go.toTab("schedules");
  // Cancelling, a finished save and a finished deletion all end here. The kept entries must go as
  // well, or they would outlive the decision.
  const giveUp = () => {
    forget();
    leave();
  };
  const save = async () => {
    // Both steps count as one action, so the form is left only after the list has been read again.
    const isSaved = await run(async () => {
      await host.request("app/schedules/save", { input: inputOf(draft, known) });
      await list.read();
    });
    if (isSaved) return giveUp();
    // After a failure, a fresh list shows whether another change came in between.
    await list.read();
    // A new task has no id to look for, so nothing is found and the message stands alone.
    const current = list.tasks.peek()?.find(({ id }) => id === known?.id);
    // With the draft at revision 3 and the list also at 3, the failure had another cause. If the
    // list is at 4, the draft moves to 4 and keeps the person's entries.
    if (!current || current.revision === draft.revision) return;
    // The person has been told, so the next save replaces the other change.
    change({ revision: current.revision });
    setOutdated(true);
  };
  const prompt = useRef<HTMLTextAreaElement>(null);
  // Runs once, when the field already exists and before the first paint. A known task keeps the
  // focus where it was.
  useLayoutEffect(() => {
    if (!known) prompt.current?.focus();
  }, []);
  return (
    <form {...savedWith(save, isBusy)}>
      <PageTop title={known?.name ?? texts.add()} up={{ title: texts.title(), go: leave }} />
      <UnsavedNote isUnsaved={isUnsaved} />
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
                  // Reloading gives up the person's entries in favour of the saved task, unlike
                  // saving again, which keeps them.
                  forget();
                  // Without this, a later failure for another reason would offer to reload again.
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
        {known && <Delete task={known} deleted={giveUp} />}
        <span class="grow" />
        <button type="button" class="button quiet" onClick={giveUp}>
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

/**
 * Asks before deleting and calls `deleted` only when the request succeeds. It has its own action,
 * so a failure shows next to the button and not in the form's problem block.
 */
function Delete({ task, deleted }: { task: ScheduledTask; deleted: () => void }) {
  const { host } = useWorkbench();
  const { run, problem } = useAction();
  const [isAsking, setAsking] = useState(false);
  // The revision is that of the task as it was handed in, not the one in the draft, which a failed
  // save may have raised.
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
