import { useRef, useState } from "preact/hooks";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { Draft, KeptDrafts } from "../../store/kept/kept-drafts.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { NOTHING_WRITTEN } from "../../store/writing/writing.ts";

interface KeptForm<Form> {
  form: Form;
  /** The form was opened with changes from before that the person has not saved. */
  isUnsaved: boolean;
  change: (part: Partial<Form>) => void;
  /** Called after saving or cancelling: resets the form and removes the stored fields. */
  forget: () => void;
}

/**
 * A form whose changed fields are stored under a name, so that they survive leaving the page and a restart. All other
 * fields show what is saved. Fields in `secrets` are only kept in memory and lost at a restart. Fields in `suggested`
 * begin with what the person used last elsewhere, or say what the form began with, so they are stored as soon as
 * anything is changed.
 */
export function useKeptForm<Form extends object>(
  name: string,
  begin: () => Form,
  secrets: readonly (keyof Form)[] = [],
  suggested: readonly (keyof Form)[] = [],
): KeptForm<Form> {
  const { layout } = useWorkbench();
  const [opened] = useState(() => {
    const saved = begin();
    return { saved, form: withKept(saved, layout.draftOf(name)) };
  });
  const saved = useRef(opened.saved);
  const [form, setForm] = useState(opened.form);
  const [isUnsaved, setUnsaved] = useState(() => changesIn(form, opened.saved) !== undefined);
  /** Two fields may change before the next rendering. */
  const latest = useRef(form);
  const show = (next: Form) => {
    latest.current = next;
    setForm(next);
  };
  return {
    form,
    isUnsaved,
    change(part) {
      show({ ...latest.current, ...part });
      const kept = keptOf(latest.current, saved.current, secrets, suggested);
      layout.keepDraft(name, kept ? { ...layout.draftOf(name), ...kept } : NOTHING_WRITTEN);
    },
    forget() {
      layout.keepDraft(name, NOTHING_WRITTEN);
      // If the workbench ended before, what was saved would come back as unsaved.
      layout.saveDrafts();
      saved.current = begin();
      show(saved.current);
      setUnsaved(false);
    },
  };
}

/** Whether the form contains unsaved input. */
export const isFormKept = (drafts: KeptDrafts, name: string) => drafts.draftOf(name).form !== undefined;

type Kept = Pick<Draft, "form" | "secrets">;

/**
 * What is stored of a form: the fields that differ from the saved ones, and with them those in `suggested`. Undefined
 * when none differ.
 */
export function keptOf<Form extends object>(
  form: Form,
  saved: Form,
  secrets: readonly (keyof Form)[],
  suggested: readonly (keyof Form)[] = [],
): Kept | undefined {
  const changes = changesIn(form, saved);
  if (!changes) return undefined;
  const isSecret = ([field]: [string, unknown]) => secrets.some((secret) => secret === field);
  const fields = Object.entries({
    ...Object.fromEntries(suggested.map((field) => [field, form[field]])),
    ...changes,
  });
  return {
    form: Object.fromEntries(fields.filter((field) => !isSecret(field))),
    secrets: { fields: Object.fromEntries(fields.filter(isSecret)), from: JSON.stringify(saved) },
  };
}

/**
 * The saved fields with the stored changes. Secrets are dropped when anything was saved since they were typed: a key
 * for one address must not go to another.
 */
export function withKept<Form extends object>(saved: Form, { form, secrets }: Kept): Form {
  const isSame = secrets?.from === JSON.stringify(saved);
  // The types fit, since only this form stores fields under its name.
  return withChanges(saved, { ...form, ...(isSame && asRecord(secrets.fields)) }) as Form;
}

/** Compares also the fields inside other fields. */
function changesIn(form: object, saved: object): JsonRecord | undefined {
  const before: JsonRecord = { ...saved };
  const changes = Object.entries(form).flatMap(([field, value]) => {
    const [inner, innerBefore] = [asRecord(value), asRecord(before[field])];
    if (!inner || !innerBefore) {
      return JSON.stringify(value) === JSON.stringify(before[field]) ? [] : [[field, value] as const];
    }
    const changed = changesIn(inner, innerBefore);
    return changed ? [[field, changed] as const] : [];
  });
  return changes.length > 0 ? Object.fromEntries(changes) : undefined;
}

function withChanges(saved: object, changes: JsonRecord): JsonRecord {
  const form: JsonRecord = { ...saved };
  for (const [field, value] of Object.entries(changes)) {
    const [inner, changed] = [asRecord(form[field]), asRecord(value)];
    form[field] = inner && changed ? withChanges(inner, changed) : value;
  }
  return form;
}
