/*
 * Lets a person choose an environment and repositories for a new cloud session. The environments
 * come from the account, which is read on mount, and the choice is stored with the session.
 */
import { useEffect } from "preact/hooks";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Field } from "../../ui/forms/field.tsx";
import { ChoiceMenu } from "../../ui/surfaces/popup.tsx";
import { RepositoryChoice } from "./repository-choice.tsx";
import { cloudAccount, cloudChoice } from "./state.ts";
import { texts } from "./texts.ts";
import "./cloud.css";

/** The settings for the computer of a new cloud session. */
export function CloudPlace({ session }: { session: Session }) {
  const { host } = useWorkbench();
  const account = cloudAccount(host);
  const choice = cloudChoice(session);
  const { run, problem } = useAction();
  // Without environments the field is left out, unless one is already chosen, which can then still
  // be cleared. The menu's 0 means none: as long as no environment has that id, `find` returns
  // undefined and `choose` gets null.
  const { environments } = account.environments.value;
  // `void` keeps the effect from returning a promise as its cleanup. `cloudAccount` has to return
  // the same object for a host, or each render would read again.
  useEffect(() => void run(account.read), [account]);
  return (
    <div class="cloud-place">
      {(environments.length > 0 || choice.environment.value) && (
        <Field label={texts.environment()}>
          {() => (
            <ChoiceMenu
              class="quiet"
              name={texts.environment()}
              choices={[
                { value: 0, label: texts.noEnvironment() },
                ...environments.map(({ environmentId, name }) => ({ value: environmentId, label: name })),
              ]}
              chosen={choice.environment.value?.environmentId ?? 0}
              // The environment may be gone since the text was written.
              label={choice.environment.value?.name}
              choose={(chosen) =>
                choice.choose(environments.find(({ environmentId }) => environmentId === chosen) ?? null)
              }
            />
          )}
        </Field>
      )}
      <RepositoryChoice
        chosen={choice.repositories.value}
        change={(chosen) => {
          choice.repositories.value = chosen;
        }}
      />
      <Failure message={problem} />
    </div>
  );
}
