import { t } from "../../../shared/language/ui-language.ts";

/** A definition, or something that was asked of one, can't be accepted. The message is for the person. */
export class SubagentValidationError extends Error {
  override readonly name = "SubagentValidationError";
  /** The field of the definition at fault. */
  readonly field: string | undefined;

  constructor(message: string, field?: string) {
    super(message);
    this.field = field;
  }
}

/** The definition is no longer the one that the person saw. */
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
