import type { TargetedEvent } from "preact";
import type { PluginConfigFieldInfo, PluginInfo } from "../../../shared/plugins/plugin-settings.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Field } from "../../ui/forms/field.tsx";
import { useKeptForm } from "../../ui/forms/kept-form.ts";
import { UnsavedNote } from "../../ui/forms/unsaved-note.tsx";
import { Mark } from "../../ui/mark.tsx";
import { texts } from "./texts.ts";

/** The plugin's settings. Stored values are never shown. */
export function Configuration({ plugin }: { plugin: PluginInfo }) {
  const { host } = useWorkbench();
  const { run, problem, isBusy } = useAction();
  const { form, isUnsaved, change, forget } = useKeptForm(`plugin ${plugin.id}`, nothingTyped, ["secrets"]);
  const values = { ...form.plain, ...form.secrets };
  const fields = [...plugin.userConfig, ...undeclaredFields(plugin)];
  if (fields.length === 0) return null;
  // An empty value would delete the stored one.
  const typed = Object.fromEntries(Object.entries(values).filter(([, value]) => value !== ""));
  const save = async () => {
    if (await run(() => host.request("plugins/configure", { id: plugin.id, values: typed }))) forget();
  };
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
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
                change={(value) => {
                  const kind = field.sensitive ? "secrets" : "plain";
                  change({ [kind]: { ...form[kind], [field.key]: value } });
                }}
              />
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

const nothingTyped = (): Record<"plain" | "secrets", Record<string, string>> => ({ plain: {}, secrets: {} });

interface ValueProps {
  id: string;
  field: PluginConfigFieldInfo;
  value: string;
  change: (value: string) => void;
}

function ValueField({ id, field, value, change }: ValueProps) {
  const attributes = {
    class: "text-field",
    autocomplete: "off",
    spellcheck: false,
    "aria-labelledby": id,
    placeholder: field.set ? texts.kept() : "",
    value,
    onInput: (event: TargetedEvent<HTMLInputElement>) => change(event.currentTarget.value),
  };
  return field.sensitive ? <input type="password" {...attributes} /> : <input {...attributes} />;
}

/** Connectors may refer to values that the manifest does not declare. */
function undeclaredFields({ userConfig, missingVariables }: PluginInfo): PluginConfigFieldInfo[] {
  return missingVariables
    .map((variable) => variable.replace(/^user_config\./, ""))
    .filter((key) => !userConfig.some((field) => field.key === key))
    .map((key) => ({ key, title: key, description: "", sensitive: true, required: true, set: false }));
}

function helpOf({ description, required, sensitive, set }: PluginConfigFieldInfo): string {
  return [
    description,
    set ? texts.keptHelp() : required && texts.required(),
    !set && sensitive && texts.secret(),
  ]
    .filter(Boolean)
    .join(" ");
}
