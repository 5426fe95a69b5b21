/*
 * Draws the plan from its props alone: a finished step gets a check mark, and the active one is
 * marked as running only while the agent runs, so an interrupted plan stands still.
 */
import type { PlanStep } from "../../../../shared/todo-plan/todo-plan.ts";
import { Icon } from "../../../ui/icons.tsx";
import { Mark } from "../../../ui/mark.tsx";

/** The agent's plan, with the progress of each step. */
export function PlanSteps({ steps, isRunning }: { steps: readonly PlanStep[]; isRunning: boolean }) {
  return (
    <ol class="plan">
      {steps.map(({ text, status }, index) => (
        <li key={index} class={status} aria-current={status === "active" ? "step" : undefined}>
          {status === "done" ? (
            <Icon name="check" />
          ) : (
            <Mark state={status === "active" && isRunning ? "runs" : "idle"} />
          )}
          {text}
        </li>
      ))}
    </ol>
  );
}
