/*
 * Draws the rows and controls of a settings form. A row makes an id for its label and hands it to
 * the function that draws the control, which names itself by it for screen readers. The controls
 * keep no value of their own: they show what they are given and report each input, so the caller
 * has to render them again with the new value.
 */
import type { ComponentChildren, TargetedEvent } from "preact";
import { useId } from "preact/hooks";
import { Linked } from "./linked.tsx";

interface FieldProps {
  label: string;
  help?: string;
  children: (id: string) => ComponentChildren;
}

/** A setting: its name and description at the left, the control at the right. */
export function Field({ label, help, children }: FieldProps) {
  const id = useId();
  return (
    <div class="field">
      <span id={id}>{label}</span>
      {children(id)}
      {help && (
        <small>
          <Linked text={help} />
        </small>
      )}
    </div>
  );
}

interface TextFieldProps {
  label: string;
  help?: string | undefined;
  value: string;
  change: (value: string) => void;
  type?: "password";
  /**
   * Only suggests a keyboard on touch devices; letters can still be typed, and `change` gets the
   * text unchecked.
   */
  inputMode?: "decimal";
  placeholder?: string;
  required?: boolean;
}

/** A setting with a text field for names, addresses and keys. */
export function TextField({ label, help, value, change, ...input }: TextFieldProps) {
  return (
    <Field label={label} {...(help && { help })}>
      {(id) => (
        <input
          class="text-field"
          autocomplete="off"
          spellcheck={false}
          aria-labelledby={id}
          value={value}
          onInput={(event) => change(event.currentTarget.value)}
          {...input}
        />
      )}
    </Field>
  );
}

interface PickProps<T extends string | number> {
  labelledBy: string;
  /**
   * Values also serve as keys, so they must differ from each other. If `chosen` is not among them,
   * no option is marked.
   */
  choices: readonly (readonly [value: T, label: string])[];
  chosen: T;
  choose: (value: T) => void;
}

/** A choice between a few options that are all visible. */
export function Pick<T extends string | number>({ labelledBy, choices, chosen, choose }: PickProps<T>) {
  // Radio buttons with the same name exclude each other, so every group needs its own, or two
  // groups on a page would act as one.
  const name = useId();
  return (
    <span class="pick" role="radiogroup" aria-labelledby={labelledBy}>
      {choices.map(([value, label]) => (
        <label key={value}>
          <input
            class="hidden-text"
            type="radio"
            name={name}
            checked={value === chosen}
            onChange={() => choose(value)}
          />
          {label}
        </label>
      ))}
    </span>
  );
}

interface ToggleProps {
  labelledBy: string;
  isOn: boolean;
  turn: (isOn: boolean) => void;
}

export function Toggle({ labelledBy, isOn, turn }: ToggleProps) {
  return (
    <input
      class="toggle"
      type="checkbox"
      role="switch"
      aria-labelledby={labelledBy}
      aria-checked={isOn}
      checked={isOn}
      onChange={(event) => turn(event.currentTarget.checked)}
    />
  );
}

interface ValueInputProps {
  /** Hides the characters. */
  isSecret: boolean;
  value: string;
  change: (value: string) => void;
  id?: string;
  /**
   * Used as the name when no visible text can serve; if both are given, screen readers prefer
   * `labelledBy`.
   */
  label?: string;
  labelledBy?: string;
  placeholder?: string;
}

/** A field for a value that may be a secret. */
export function ValueInput({ isSecret, value, change, id, label, labelledBy, placeholder }: ValueInputProps) {
  const field = {
    ...{ id, value, placeholder, class: "text-field", autocomplete: "off", spellcheck: false },
    ...{ "aria-label": label, "aria-labelledby": labelledBy },
    onInput: (event: TargetedEvent<HTMLInputElement>) => change(event.currentTarget.value),
  };
  // Both branches give an `input` in the same place, so Preact keeps the element and changes only
  // its type when `isSecret` changes.
  return isSecret ? <input type="password" {...field} /> : <input {...field} />;
}
