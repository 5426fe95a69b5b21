import { useRef, useState } from "preact/hooks";
import type { KeptDrafts } from "../../store/kept/kept-drafts.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { NOTHING_WRITTEN } from "../../store/writing/writing.ts";

interface KeptForm<Form> {
  form: Form;
  change: (part: Partial<Form>) => void;
  /** Called after saving or cancelling: resets the form and removes the stored fields. */
  forget: () => void;
}

/**
 * A form whose fields are stored under a name from the first change on, so that they survive leaving the page and a
 * restart. Fields in `secrets` are only kept in memory and lost at a restart.
 */
export function useKeptForm<Form extends object>(
  name: string,
  begin: () => Form,
  secrets: readonly (keyof Form)[] = [],
): KeptForm<Form> {
  const { layout } = useWorkbench();
  const [form, setForm] = useState(() => {
    const kept = layout.draftOf(name);
    // The types fit, since only this form stores fields under this name.
    return { ...begin(), ...(kept.form as Partial<Form>), ...(kept.secrets as Partial<Form>) };
  });
  /** Two fields may change before the next rendering. */
  const latest = useRef(form);
  const show = (next: Form) => {
    latest.current = next;
    setForm(next);
  };
  return {
    form,
    change(part) {
      show({ ...latest.current, ...part });
      const fields = Object.entries(latest.current);
      const isSecret = ([field]: [string, unknown]) => secrets.some((secret) => secret === field);
      layout.keepDraft(name, {
        ...NOTHING_WRITTEN,
        form: Object.fromEntries(fields.filter((field) => !isSecret(field))),
        secrets: Object.fromEntries(fields.filter(isSecret)),
      });
    },
    forget() {
      layout.keepDraft(name, NOTHING_WRITTEN);
      show(begin());
    },
  };
}

/** Whether the form contains unsaved input. */
export const isFormKept = (drafts: KeptDrafts, name: string) => drafts.draftOf(name).form !== undefined;
