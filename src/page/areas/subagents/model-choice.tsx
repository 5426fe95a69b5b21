import type { ModelChoice } from "../../../shared/models/model-choice.ts";
import type { SubagentThoughtLevel } from "../../../shared/prompts/subagent-names.ts";
import type { SubagentDefinition } from "../../../shared/subagents/subagent-definition.ts";
import { Field } from "../../ui/forms/field.tsx";
import { ChoiceMenu } from "../../ui/surfaces/popup.tsx";
import { texts } from "./texts.ts";

/** The models and tools that a definition can choose from. */
export interface Offered {
  models: readonly ModelChoice[];
  tools: readonly { id: string }[];
}

interface ChoiceProps {
  definition: SubagentDefinition;
  models: readonly ModelChoice[];
  change: (change: Partial<SubagentDefinition>) => void;
}

export function ModelChoiceMenu({ definition: { model }, models, change }: ChoiceProps) {
  // A model that is no longer offered stays selected until the person chooses another.
  const ids = [...new Set([...(model === "inherit" ? [] : [model]), ...models.map(({ id }) => id)])];
  return (
    <Field label={texts.model()}>
      {() => (
        <ChoiceMenu
          name={texts.model()}
          class="quiet"
          choices={[
            { value: "inherit", label: texts.modelOfSession() },
            ...ids.map((id) => ({ value: id, label: id })),
          ]}
          chosen={model}
          choose={(chosen) => change({ model: chosen, thoughtLevel: "inherit" })}
        />
      )}
    </Field>
  );
}

/** The choice of a thinking level. A subagent that uses the session's model also uses its level. */
export function EffortChoice({ definition, models, change }: ChoiceProps) {
  const { model, thoughtLevel } = definition;
  const levels = models.find(({ id }) => id === model)?.thoughtLevels ?? [];
  if (model === "inherit" || levels.length === 0) return null;
  const choices: readonly SubagentThoughtLevel[] = ["inherit", ...levels];
  return (
    <Field label={texts.effort()}>
      {() => (
        <ChoiceMenu
          name={texts.effort()}
          class="quiet"
          choices={choices.map((level) => ({ value: level, label: texts.efforts[level]() }))}
          chosen={thoughtLevel}
          choose={(level) => change({ thoughtLevel: level })}
        />
      )}
    </Field>
  );
}
