/*
 * Edits one environment, or a new one, as a draft that reaches the service only on saving.
 * `draftOf` makes the draft, `useKeptForm` holds it, and each input hands its changed part to
 * `change`. Saving and deleting both go through `andLeave`: the request, a new reading of the
 * account, then forgetting the draft and closing. If the request fails, the form stays open with
 * its draft and shows the problem.
 */
import { useEffect, useRef, useState } from "preact/hooks";
import {
  CLOUD_NETWORK_ACCESS_LEVELS,
  type CloudEnvironment,
  type CloudEnvironmentRepository,
  type CloudNetworkAccess,
  DEFAULT_CLOUD_NETWORK_ACCESS,
} from "../../../shared/cloud/cloud-environments.ts";
import { isSecretVariable } from "../../../shared/connectors/secret-names.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Field, ValueInput } from "../../ui/forms/field.tsx";
import { useKeptForm } from "../../ui/forms/kept-form.ts";
import { expectOwnNames } from "../../ui/forms/own-names.ts";
import { PageTop } from "../../ui/forms/page-top.tsx";
import { savedWith } from "../../ui/forms/saved-with.ts";
import { UnsavedNote } from "../../ui/forms/unsaved-note.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { ChoiceMenu } from "../../ui/surfaces/popup.tsx";
import { RepositoryChoice } from "./repository-choice.tsx";
import { cloudAccount, granted } from "./state.ts";
import { texts } from "./texts.ts";

/**
 * One row of the form. Rows are a list and not a record because, while someone types, names can be
 * blank or equal for a moment.
 */
interface Variable {
  name: string;
  value: string;
}

/**
 * What the inputs show. The script is always a string here; `save` turns a blank one back into
 * null.
 */
interface Draft {
  name: string;
  script: string;
  repositories: readonly CloudEnvironmentRepository[];
  variables: readonly Variable[];
  /** Set only when the person chose a level, since not every service knows this setting. */
  networkAccess?: CloudNetworkAccess;
}

interface FormProps {
  /** Null for a new one. */
  environment: CloudEnvironment | null;
  /**
   * The way up calls this alone and does not forget the draft, while Cancel and a finished request
   * go through `leave`, which does.
   */
  close: () => void;
}

export function EnvironmentForm({ environment, close }: FormProps) {
  const { host } = useWorkbench();
  const account = cloudAccount(host);
  const { run, problem, isBusy } = useAction();
  const [isDeleting, setDeleting] = useState(false);
  // Each environment has a draft of its own, such as "environment 2". All new ones share the key
  // without a number.
  const keptAs = `environment ${environment?.environmentId ?? ""}`;
  const begin = () => draftOf(environment);
  const { form: draft, isUnsaved, change, forget } = useKeptForm(keptAs, begin, ["variables"]);
  const first = useRef<HTMLInputElement>(null);
  // Runs once, after the first drawing; with dependencies it could take the focus away from
  // another field while someone writes.
  useEffect(() => first.current?.focus(), []);
  // Throws when the names are not accepted or the service refuses; `andLeave` depends on that to
  // keep the form open.
  const save = async () => {
    const { name, script, repositories, variables, networkAccess } = draft;
    // Has to see the rows as they were written, before `Object.fromEntries` below merges them: of
    // two equal names it would silently keep only the last value.
    expectOwnNames(variables);
    // A row without a name, such as one just added, is left out together with its value.
    const named = variables.filter((variable) => variable.name.trim() !== "");
    // Names are trimmed but values are kept exactly, as spaces may belong to them: " A " with " x"
    // becomes { A: " x" }.
    const environmentVariables = Object.fromEntries(named.map(({ name, value }) => [name.trim(), value]));
    // An id of null asks for a new environment. The script is sent untrimmed unless it is blank.
    // The network level is sent only if it was chosen in this draft: the menu may show the
    // environment's own level or the default, but showing it doesn't send it.
    granted(
      await host.request("app/environments/save", {
        save: {
          environmentId: environment?.environmentId ?? null,
          name: name.trim(),
          environmentVariables,
          setupScript: script.trim() === "" ? null : script,
          repositories: [...repositories],
          ...(networkAccess && { networkAccess }),
        },
      }),
    );
  };
  const remove = async () => {
    // The button is there only for an existing environment; this also tells the type checker so.
    if (!environment) return;
    const { environmentId } = environment;
    granted(await host.request("app/environments/delete", { environmentId }));
  };
  // Forgets first, so that opening the environment again begins with what the service has and not
  // with the old draft.
  const leave = () => {
    forget();
    close();
  };
  // `act` must throw to signal failure. Then `run` keeps the message in `problem`, `isDone` is
  // false and the draft survives for another attempt. A failed reading of the list afterwards
  // doesn't count as failure.
  const andLeave = async (act: () => Promise<unknown>) => {
    const isDone = await run(async () => {
      await act();
      // That worked, even if the list can't be read now: a second attempt would make a second environment.
      await account.read().catch(() => undefined);
    });
    if (isDone) leave();
  };
  return (
    <form {...savedWith(() => andLeave(save), isBusy)}>
      <PageTop title={environment?.name ?? texts.newEnvironment()} up={{ title: texts.cloud(), go: close }} />
      <UnsavedNote isUnsaved={isUnsaved} />
      <h2>{texts.general()}</h2>
      <Field label={texts.name()}>
        {(id) => (
          <input
            ref={first}
            class="text-field"
            autocomplete="off"
            aria-labelledby={id}
            value={draft.name}
            onInput={({ currentTarget: { value } }) => change({ name: value })}
          />
        )}
      </Field>
      <Field label={texts.networkAccess()}>
        {() => (
          <ChoiceMenu
            class="quiet"
            name={texts.networkAccess()}
            choices={CLOUD_NETWORK_ACCESS_LEVELS.map((value) => ({ value, label: texts.network[value]() }))}
            chosen={draft.networkAccess ?? environment?.networkAccess ?? DEFAULT_CLOUD_NETWORK_ACCESS}
            choose={(networkAccess) => change({ networkAccess })}
          />
        )}
      </Field>
      <h2>{texts.repositories()}</h2>
      <RepositoryChoice chosen={draft.repositories} change={(repositories) => change({ repositories })} />
      <h2>{texts.preparation()}</h2>
      <label class="wide-field">
        {texts.script()}
        <small>{texts.scriptHelp()}</small>
        <textarea
          class="text-field"
          rows={4}
          spellcheck={false}
          value={draft.script}
          onInput={({ currentTarget: { value } }) => change({ script: value })}
        />
      </label>
      <Variables variables={draft.variables} change={(variables) => change({ variables })} />
      <Failure message={problem} />
      <div class="actions finish">
        {environment && (
          <button type="button" class="button" disabled={isBusy} onClick={() => setDeleting(true)}>
            {texts.delete()}
          </button>
        )}
        <span class="grow" />
        <button type="button" class="button quiet" onClick={leave}>
          {texts.cancel()}
        </button>
        <button type="submit" class="button main" disabled={isBusy || draft.name.trim() === ""}>
          {texts.save()}
        </button>
      </div>
      {isDeleting && (
        <Question
          title={texts.deleteTitle(draft.name)}
          close={() => setDeleting(false)}
          yes={texts.deleteNow()}
          act={() => void andLeave(remove)}
        >
          <p>{texts.deleteDetail()}</p>
        </Question>
      )}
    </form>
  );
}

interface VariablesProps {
  variables: readonly Variable[];
  /**
   * Takes the complete new list, not only the row that changed.
   */
  change: (variables: readonly Variable[]) => void;
}

/**
 * Holds no state: every keystroke goes up into the draft and comes back as `variables`. The rows
 * are keyed by position, since a key made from the name would replace the input, and lose the
 * focus, with every letter.
 */
function Variables({ variables, change }: VariablesProps) {
  // Copies the one row and leaves the draft's list untouched. With rows A and B, `edit(1, { value:
  // "x" })` gives a new list with the same A and a new B.
  const edit = (at: number, changed: Partial<Variable>) =>
    change(variables.map((variable, index) => (index === at ? { ...variable, ...changed } : variable)));
  return (
    <div class="cloud-variables">
      {variables.map(({ name, value }, index) => (
        <div key={index}>
          <input
            class="text-field"
            autocomplete="off"
            spellcheck={false}
            aria-label={texts.name()}
            value={name}
            onInput={({ currentTarget: { value: written } }) => edit(index, { name: written })}
          />
          <ValueInput
            isSecret={isSecretVariable(name)}
            label={texts.value()}
            value={value}
            change={(written) => edit(index, { value: written })}
          />
          <IconButton
            icon="cross"
            name={texts.takeAway(name)}
            press={() => change(variables.filter((_, at) => at !== index))}
          />
        </div>
      ))}
      <button type="button" class="button" onClick={() => change([...variables, { name: "", value: "" }])}>
        <Icon name="plus" />
        {texts.variable()}
      </button>
    </div>
  );
}

/**
 * Leaves `networkAccess` out on purpose, even if the environment has a level: its absence means
 * that nobody chose one in this form. The variables become rows in the order of the record, so {
 * A: "1" } gives one row with name "A" and value "1".
 */
const draftOf = (environment: CloudEnvironment | null): Draft => ({
  name: environment?.name ?? "",
  script: environment?.setupScript ?? "",
  repositories: environment?.repositories ?? [],
  variables: Object.entries(environment?.environmentVariables ?? {}).map(([name, value]) => ({
    name,
    value,
  })),
});
