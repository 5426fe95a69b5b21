/*
 * Edits one provider, new or existing, as a draft that is kept under a name of its own. Each field
 * writes a partial change into that draft, and nothing reaches the host until the form is
 * submitted. A save sends a cleaned copy, drops the kept draft and passes the host's new list to
 * the page. If the save fails, the form stays open and reads the provider again, so that the next
 * attempt builds on the current version.
 */
import { useLayoutEffect, useRef } from "preact/hooks";
import {
  HARNESS_PROVIDER_APIS,
  type HarnessProviderModel,
  type PublicHarnessProvider,
} from "../../../shared/models/harness-provider.ts";
import { THOUGHT_LEVELS, type ThoughtLevel } from "../../../shared/models/model-choice.ts";
import type { ProviderDraft } from "../../../shared/protocol/requests.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Field, TextField } from "../../ui/forms/field.tsx";
import { useKeptForm } from "../../ui/forms/kept-form.ts";
import { savedWith } from "../../ui/forms/saved-with.ts";
import { UnsavedNote } from "../../ui/forms/unsaved-note.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Icon } from "../../ui/icons.tsx";
import { ChoiceMenu, Popup } from "../../ui/surfaces/popup.tsx";
import { effortNames } from "../../words/efforts.ts";
import { texts } from "./texts.ts";

/** The limits of a new model until the person changes them. The model's thinking counts towards them too. */
const NEW_MODEL: HarnessProviderModel = { id: "", name: "", contextWindow: 128_000, maxTokens: 32_000 };

/** The name under which a provider's form is kept; that of a new one without an id. */
export const formName = (providerId = "") => `provider ${providerId}`;

interface FormProps {
  /**
   * Undefined for a new provider, which decides the starting draft, the name it is kept under and
   * the texts about the key.
   */
  provider: PublicHarnessProvider | undefined;
  /**
   * Called only after a successful save, with the host's full list.
   */
  saved: (all: readonly PublicHarnessProvider[]) => void;
  cancel: () => void;
}

export function ProviderForm({ provider, saved, cancel }: FormProps) {
  const { host, models } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const form = useRef<HTMLFormElement>(null);
  useLayoutEffect(() => {
    // The button that opened the form is gone, and the focus with it. A form that opens by itself takes none.
    if (document.activeElement === document.body) form.current?.querySelector("input")?.focus();
  }, []);
  // Gives the starting draft. `draftOf` always leaves the key blank, since the page is told only
  // whether one is stored.
  const begin = () => draftOf(provider);
  const {
    form: draft,
    isUnsaved,
    change,
    forget,
  } = useKeptForm(formName(provider?.id), begin, ["apiKey"], ["seen"]);
  // Copies only the model at this index and keeps the rest. Models are addressed by position
  // because several new ones can have the same empty id at once.
  const changeModel = (index: number, changed: Partial<HarnessProviderModel>) =>
    change({ models: draft.models.map((model, at) => (at === index ? { ...model, ...changed } : model)) });
  // Saves, and after a failure fetches what the host has now without touching what the person
  // entered.
  const save = async () => {
    const isSaved = await run(async () => {
      const { providers } = await host.request("harness/providers/save", { provider: cleaned(draft) });
      // The kept draft is dropped before `saved` closes the form. If it stayed, the page would
      // find it at its next read and open the form again.
      forget();
      saved(providers);
    });
    if (isSaved) return;
    // A failure here counts as an empty list, so nothing is found below and the message from the
    // failed save remains the one shown.
    const { providers } = await host.request("harness/providers/list").catch(() => ({ providers: [] }));
    // Another window may have changed it: the person has been told, so the next attempt is based on that. If it was
    // deleted there, the form stays.
    const seen = providers.find(({ id }) => id === provider?.id);
    // Also ends here for a new provider: it has no id, so no entry can match it.
    if (!seen) return;
    models.takeProviders(providers);
    // Changes only `seen`, the version the draft is based on. If another window renamed the
    // provider while the address was edited here, the draft keeps its own name and address, and
    // the next save carries the renamed version as the one seen.
    change({ seen });
  };
  return (
    <form ref={form} class="provider-form" {...savedWith(save, isBusy)}>
      <UnsavedNote isUnsaved={isUnsaved} />
      <TextField label={texts.name()} value={draft.name} change={(name) => change({ name })} />
      <TextField
        label={texts.address()}
        help={texts.addressHelp()}
        value={draft.baseUrl}
        change={(baseUrl) => change({ baseUrl })}
      />
      <Field label={texts.protocol()}>
        {() => (
          <ChoiceMenu
            name={texts.protocol()}
            class="quiet"
            choices={HARNESS_PROVIDER_APIS.map((api) => ({ value: api, label: texts.protocols[api] }))}
            chosen={draft.api}
            choose={(api) => change({ api })}
          />
        )}
      </Field>
      <TextField
        type="password"
        label={texts.key()}
        help={provider?.hasApiKey ? texts.keyStored() : texts.keyHelp()}
        value={draft.apiKey}
        change={(apiKey) => change({ apiKey })}
      />
      {provider?.hasApiKey && (
        <label class="check">
          <input
            type="checkbox"
            checked={draft.clearApiKey}
            onChange={(event) => change({ clearApiKey: event.currentTarget.checked })}
          />
          {texts.clearKey()}
        </label>
      )}
      <h2>{texts.models()}</h2>
      {draft.models.map((model, index) => (
        <ModelFields
          key={index}
          model={model}
          hasEfforts={draft.api !== "anthropic-messages"}
          change={(changed) => changeModel(index, changed)}
          remove={
            draft.models.length > 1
              ? () => change({ models: draft.models.filter((_, at) => at !== index) })
              : undefined
          }
        />
      ))}
      <Failure message={problem} />
      <div class="actions">
        <button type="button" class="button" onClick={() => change({ models: [...draft.models, NEW_MODEL] })}>
          <Icon name="plus" />
          {texts.addModel()}
        </button>
        <span class="grow" />
        <button
          type="button"
          class="button quiet"
          onClick={() => {
            // Cancelling has to drop the kept draft too, or the page would open this form again by
            // itself.
            forget();
            cancel();
          }}
        >
          {texts.cancel()}
        </button>
        <button type="submit" class="button main" disabled={isBusy}>
          {texts.save()}
        </button>
      </div>
    </form>
  );
}

interface ModelProps {
  model: HarnessProviderModel;
  /**
   * False for "anthropic-messages". The levels are then hidden but stay in the draft, and
   * `cleaned` takes them out of what is sent.
   */
  hasEfforts: boolean;
  change: (changed: Partial<HarnessProviderModel>) => void;
  /**
   * Undefined while the provider has a single model, which hides the button, so the form can't
   * remove its last model.
   */
  remove: (() => void) | undefined;
}

function ModelFields({ model, hasEfforts, change, remove }: ModelProps) {
  // Draws an input for one of the two limits. Only digits count: "128.000" and "128 000" both
  // become 128000. An emptied field is stored as 0 and shown as blank, so the person doesn't have
  // to type around a zero.
  const tokens = (label: string, field: "contextWindow" | "maxTokens") => (
    <label>
      {label}
      <input
        class="text-field"
        inputMode="numeric"
        // A number field would read "128.000" as 128.
        value={model[field] || ""}
        onInput={(event) => change({ [field]: Number(event.currentTarget.value.replace(/\D/g, "")) })}
      />
    </label>
  );
  return (
    <fieldset class="model">
      <label class="id">
        {texts.modelId()}
        <input
          class="text-field"
          spellcheck={false}
          value={model.id}
          onInput={({ currentTarget: { value } }) => {
            // Until the person enters a name, it follows the provider's id for the model.
            change({ id: value, ...(model.name === model.id && { name: value }) });
          }}
        />
      </label>
      {tokens(texts.context(), "contextWindow")}
      {tokens(texts.answer(), "maxTokens")}
      <label class="check">
        <input
          type="checkbox"
          checked={model.supportsImages === true}
          onChange={(event) => change({ supportsImages: event.currentTarget.checked })}
        />
        {texts.images()}
      </label>
      {remove && <IconButton icon="cross" name={texts.removeModel(model.id)} press={remove} />}
      {hasEfforts && (
        <Efforts levels={model.thoughtLevels ?? []} change={(thoughtLevels) => change({ thoughtLevels })} />
      )}
    </fieldset>
  );
}

interface EffortsProps {
  levels: readonly ThoughtLevel[];
  /**
   * Receives the complete new list in the order of THOUGHT_LEVELS, whatever the order of the
   * clicks: with the first and third level chosen, ticking the second gives first, second, third.
   */
  change: (levels: ThoughtLevel[]) => void;
}

/** The levels of thinking that the model supports. */
function Efforts({ levels, change }: EffortsProps) {
  // Empty when no level is chosen, and the label then shows the text for the usual effort instead.
  const chosen = levels.map((level) => effortNames[level]().toLowerCase()).join(", ");
  return (
    <Popup
      class="quiet efforts"
      label={
        <>
          <span class="cut">
            {texts.efforts()}: {chosen || texts.usualEffort()}
          </span>
          <Icon name="down" />
        </>
      }
    >
      {() =>
        THOUGHT_LEVELS.map((level) => (
          <label key={level} class="check">
            <input
              type="checkbox"
              data-stop
              tabIndex={-1}
              checked={levels.includes(level)}
              onChange={({ currentTarget: { checked } }) =>
                change(THOUGHT_LEVELS.filter((one) => (one === level ? checked : levels.includes(one))))
              }
            />
            {effortNames[level]()}
          </label>
        ))
      }
    </Popup>
  );
}

/**
 * Builds the draft from the provider as the host last reported it, or from defaults with one blank
 * model.
 */
function draftOf(provider: PublicHarnessProvider | undefined): ProviderDraft {
  // `hasApiKey` is taken out because it only describes what is stored; a draft says what to do
  // about the key through `apiKey` and `clearApiKey`.
  const { hasApiKey: _, ...known } = provider ?? {
    name: "",
    baseUrl: "",
    api: "openai-completions" as const,
    models: [NEW_MODEL],
    hasApiKey: false,
  };
  // For a new provider the spread adds nothing, so `seen` is absent and not just undefined. For a
  // known one it holds the unedited provider beside the fields that the person changes.
  return { ...known, apiKey: "", clearApiKey: false, ...(provider && { seen: provider }) };
}

/** Removes the thinking levels for the one protocol that has none. */
function cleaned(draft: ProviderDraft): ProviderDraft {
  // For the other protocols the draft goes out as it is, with its levels.
  if (draft.api !== "anthropic-messages") return draft;
  // Works on copies, so the draft in the form keeps its levels. They are still ticked if the save
  // fails and the person goes back to another protocol.
  return { ...draft, models: draft.models.map(({ thoughtLevels: _, ...model }) => model) };
}
