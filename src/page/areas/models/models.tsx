/*
 * Lists the providers of custom models and lets the person add, edit, delete or use one. The list
 * lives in the shared `models` store; this page keeps only which form is open and whether the
 * first read is done. A save in the form and a delete in a row both end in `changed`, which stores
 * the new list, closes the form and moves the default model off one that has gone. Model names
 * have the shape "provider id/model id", and the prefix is what ties a model to its provider.
 */
import { useEffect, useRef, useState } from "preact/hooks";
import { isCustomModel, type PublicHarnessProvider } from "../../../shared/models/harness-provider.ts";
import { isSignedIn } from "../../store/account/settings.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { isFormKept } from "../../ui/forms/kept-form.ts";
import { Icon } from "../../ui/icons.tsx";
import { Question } from "../../ui/surfaces/dialog.tsx";
import { formName, ProviderForm } from "./provider-form.tsx";
import { texts } from "./texts.ts";
import "./models.css";

/** The page where the person adds models of their own for the agent. */
export default function Models() {
  const { host, layout, models, settings } = useWorkbench();
  const { run, problem } = useAction();
  // Until the first read succeeds the page draws nothing, so it never shows a list that may be out
  // of date.
  const [isRead, setRead] = useState(false);
  const providers = models.providers.value;
  const addButton = useRef<HTMLButtonElement>(null);
  /** The provider whose form is open; "" for a new one. */
  const [edited, setEdited] = useState<string>();
  // Used for the first load and for the button that tries again.
  const read = () =>
    run(async () => {
      const { providers: known } = await host.request("harness/providers/list");
      models.takeProviders(known);
      // The empty id stands first, so a kept form for a new provider is opened before one for a
      // known provider.
      const ids = ["", ...known.map(({ id }) => id)];
      // `??` leaves an open form alone, including the one for a new provider, whose "" is not
      // nullish. Only with no form open is a kept one looked for, and at most one is opened.
      setEdited((open) => open ?? ids.find((id) => isFormKept(layout, formName(id))));
      setRead(true);
    });
  useEffect(() => void read(), []);

  // Only failures of this page's own `run` replace the page: reading the list, or saving the next
  // default model. A row reports its own failures beside itself.
  if (problem) {
    return (
      <>
        <Failure message={problem} />
        <div class="actions">
          <button type="button" class="button quiet" onClick={read}>
            {texts.tryAgain()}
          </button>
        </div>
      </>
    );
  }
  if (!isRead) return null;
  /** Closes the form, and moves the focus from it to the button for a new provider. */
  const closeForm = () => {
    setEdited(undefined);
    // The button is drawn only while no form is open, so its ref is empty until the next render.
    // Focusing at once would do nothing.
    requestAnimationFrame(() => addButton.current?.focus());
  };
  // Takes the complete list after the change, not just the provider that changed.
  const changed = (all: readonly PublicHarnessProvider[]) => {
    models.takeProviders(all);
    closeForm();
    const { model } = settings.current.value;
    const next = modelAfter(model, all);
    // Settings are saved only if the default really has to move, so most edits cause no second
    // request.
    if (next !== model) void run(() => settings.save({ model: next }));
  };
  const form = (provider?: PublicHarnessProvider) => (
    <ProviderForm provider={provider} saved={changed} cancel={closeForm} />
  );
  return (
    <div class="providers">
      <p class="dim lead">
        {isSignedIn(settings.current.value) && texts.ofAccount()} {texts.intro()}
      </p>
      {providers.map((provider) =>
        provider.id === edited ? (
          <div key={provider.id}>{form(provider)}</div>
        ) : (
          <Provider
            key={provider.id}
            provider={provider}
            edit={() => setEdited(provider.id)}
            deleted={changed}
          />
        ),
      )}
      {edited === "" && form()}
      {edited === undefined && (
        <div class="actions">
          <button type="button" ref={addButton} class="button quiet" onClick={() => setEdited("")}>
            <Icon name="plus" />
            {texts.add()}
          </button>
        </div>
      )}
    </div>
  );
}

/** The default model after the providers have changed; never one that no longer exists. */
function modelAfter(model: string, providers: readonly PublicHarnessProvider[]): string {
  // Models that don't come from a provider added here are not affected by this list.
  if (!isCustomModel(model)) return model;
  // The slash is part of the test, so that provider "p1" doesn't also claim "p10/a".
  const left = providers
    .filter(({ id }) => model.startsWith(`${id}/`))
    .flatMap((provider) => provider.models.map(({ id }) => `${provider.id}/${id}`));
  // If "p1/b" is removed while p1 still has a and c, the result is "p1/a". If p1 itself is gone,
  // nothing is left and the result is "". It never moves to another provider's model.
  return left.includes(model) ? model : (left[0] ?? "");
}

interface ProviderProps {
  provider: PublicHarnessProvider;
  edit: () => void;
  deleted: (others: readonly PublicHarnessProvider[]) => void;
}

function Provider({ provider, edit, deleted }: ProviderProps) {
  const { host, models: known, settings } = useWorkbench();
  // Each row has its own action state, so a failed delete shows under that provider and only its
  // buttons are disabled.
  const { run, problem, isBusy } = useAction();
  const [isAsking, setAsking] = useState(false);
  const { id, name, baseUrl, models } = provider;
  const isOf = (model: string) => model.startsWith(`${id}/`);
  // The first offered model of this provider is what the button to use it selects. With none
  // offered, there is no such button.
  const model = known.offered.value.find(isOf);
  const isUsed = isOf(settings.current.value.model);
  const remove = () => {
    // `deleted` runs only once the host has answered. If the request fails, the list, the open
    // form and the default model stay as they are.
    void run(async () =>
      deleted((await host.request("harness/providers/delete", { providerId: id })).providers),
    );
  };
  return (
    <>
      <div class="field">
        <span>{name}</span>
        <span class="actions">
          {isUsed && <span class="dim">{texts.isUsed()}</span>}
          {model && !isUsed && (
            <button
              type="button"
              class="button quiet"
              disabled={isBusy}
              onClick={() => run(() => settings.save({ model }))}
            >
              {texts.use()}
            </button>
          )}
          <button type="button" class="button quiet" onClick={edit}>
            {texts.edit()}
          </button>
          <button type="button" class="button quiet" disabled={isBusy} onClick={() => setAsking(true)}>
            {texts.delete()}
          </button>
        </span>
        <small>
          {models.map((model) => model.name).join(", ")} · {baseUrl}
        </small>
      </div>
      <Failure message={problem} />
      {isAsking && (
        <Question
          title={texts.deleteTitle(name)}
          close={() => setAsking(false)}
          yes={texts.deleteNow()}
          act={remove}
        >
          <p>{texts.deleteDetail()}</p>
        </Question>
      )}
    </>
  );
}
