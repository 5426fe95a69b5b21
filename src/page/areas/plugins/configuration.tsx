/*
 * Draws the form for the values a plugin takes and sends the changed ones to the host with
 * plugins/configure. Declared fields come first, then fields made up for missing variables that no
 * declaration covers. What the person types lives in a kept form, split into plain and secret
 * values plus a list of removed keys. From that draft each render works out which values are worth
 * sending, and a successful save throws the draft away.
 */
import type { TargetedEvent } from "preact";
import type { PluginConfigFieldInfo, PluginInfo } from "../../../shared/plugins/plugin-settings.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Field } from "../../ui/forms/field.tsx";
import { useKeptForm } from "../../ui/forms/kept-form.ts";
import { savedWith } from "../../ui/forms/saved-with.ts";
import { UnsavedNote } from "../../ui/forms/unsaved-note.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Mark } from "../../ui/mark.tsx";
import { texts } from "./texts.ts";

/** The plugin's settings. Stored values are never shown. */
export function Configuration({ plugin }: { plugin: PluginInfo }) {
  const { host } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  // The form's key contains the plugin's id, so the drafts of two plugins stay apart.
  const { form, isUnsaved, change, forget } = useKeptForm(`plugin ${plugin.id}`, nothingTyped, ["secrets"]);
  const values = { ...form.plain, ...form.secrets };
  const fields = [...plugin.userConfig, ...undeclaredFields(plugin)];
  if (fields.length === 0) return null;
  // An empty value deletes the stored one, so it is only sent for those that the person takes away.
  const typed = Object.fromEntries(
    Object.entries(values).filter(([key, value]) => value !== "" || form.removed.includes(key)),
  );
  // Typing also takes the key off the removed list, since isRemoved is false by default. With a
  // stored region, the cross gives the value "" and removed ["region"], so "" is sent. Typing
  // "south" then empties removed and sends "south". Clearing the input again leaves "" without a
  // removed key, so nothing is sent and the stored value stays.
  const set = ({ key, sensitive }: PluginConfigFieldInfo, value: string, isRemoved = false) => {
    const kind = sensitive ? "secrets" : "plain";
    const removed = form.removed.filter((other) => other !== key);
    change({ [kind]: { ...form[kind], [key]: value }, removed: isRemoved ? [...removed, key] : removed });
  };
  const save = async () => {
    // The draft is forgotten only if run resolves to a truthy value; otherwise what was typed
    // stays in the form.
    if (await run(() => host.request("plugins/configure", { id: plugin.id, values: typed }))) forget();
  };
  return (
    <form {...savedWith(save, isBusy)}>
      <h2>{texts.configuration()}</h2>
      <UnsavedNote isUnsaved={isUnsaved} />
      {fields.map((field) => (
        <Field key={field.key} label={field.title} help={helpOf(field)}>
          {(id) => (
            <span class="actions">
              {field.required && !field.set && <Mark state="waits" />}
              <ValueField
                id={id}
                field={field}
                value={values[field.key] ?? ""}
                isRemoved={form.removed.includes(field.key)}
                change={(value) => set(field, value)}
              />
              {field.set && !field.required && (
                <IconButton
                  icon="cross"
                  name={texts.removeValue(field.title)}
                  pressed={form.removed.includes(field.key)}
                  press={() => set(field, "", !form.removed.includes(field.key))}
                />
              )}
            </span>
          )}
        </Field>
      ))}
      <Failure message={problem} />
      <div class="actions">
        <button type="submit" class="button main" disabled={isBusy || Object.keys(typed).length === 0}>
          {texts.save()}
        </button>
      </div>
    </form>
  );
}

/**
 * Both records are keyed by the field's key. An empty string in them can mean cleared or taken
 * away, and only removed tells the two apart.
 */
interface Typed extends Record<"plain" | "secrets", Record<string, string>> {
  /** The keys of stored values that the person takes away. */
  removed: readonly string[];
}

const nothingTyped = (): Typed => ({ plain: {}, secrets: {}, removed: [] });

interface ValueProps {
  id: string;
  field: PluginConfigFieldInfo;
  value: string;
  isRemoved: boolean;
  change: (value: string) => void;
}

/**
 * The placeholder says that a value is kept only while one is stored and not marked for removal,
 * so pressing the cross changes it before anything is saved.
 */
function ValueField({ id, field, value, isRemoved, change }: ValueProps) {
  const attributes = {
    class: "text-field",
    autocomplete: "off",
    spellcheck: false,
    "aria-labelledby": id,
    placeholder: field.set && !isRemoved ? texts.kept() : "",
    value,
    onInput: (event: TargetedEvent<HTMLInputElement>) => change(event.currentTarget.value),
  };
  return field.sensitive ? <input type="password" {...attributes} /> : <input {...attributes} />;
}

/** Connectors may refer to values that the manifest does not declare. */
function undeclaredFields({ userConfig, missingVariables }: PluginInfo): PluginConfigFieldInfo[] {
  // Cutting the prefix makes the names comparable with declared keys: "user_config.token" becomes
  // "token" and is dropped if userConfig already has that key. What remains becomes a required
  // secret field, so it gets a password input and a waiting mark.
  return missingVariables
    .map((variable) => variable.replace(/^user_config\./, ""))
    .filter((key) => !userConfig.some((field) => field.key === key))
    .map((key) => ({ key, title: key, description: "", sensitive: true, required: true, set: false }));
}

/**
 * Joins up to three sentences and drops the false or empty ones. The full stop is added only after
 * a letter or digit: "Region" becomes "Region.", while "Which one?" and an empty description stay
 * as they are.
 */
function helpOf({ description, required, sensitive, set }: PluginConfigFieldInfo): string {
  return [
    // Plugins often leave out the full stop, and our own sentences follow.
    description.replace(/(?<=[\p{L}\p{N}])$/u, "."),
    set ? texts.keptHelp() : required && texts.required(),
    !set && sensitive && texts.secret(),
  ]
    .filter(Boolean)
    .join(" ");
}
