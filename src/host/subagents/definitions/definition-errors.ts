import { t } from "../../../shared/language/ui-language.ts";

/** A definition, or a request about one, is invalid. The message is shown to the person. */
export class SubagentValidationError extends Error {
  override readonly name = "SubagentValidationError";
  /** The invalid field of the definition. */
  readonly field: string | undefined;

  constructor(message: string, field?: string) {
    super(message);
    this.field = field;
  }
}

/** The definition has changed since the person saw it. */
export class SubagentRevisionError extends Error {
  override readonly name = "SubagentRevisionError";

  constructor() {
    super(
      t(
        "Este agente foi alterado no disco. Recarregue-o antes de salvar.",
        "This agent changed on disk. Reload it before saving.",
      ),
    );
  }
}
