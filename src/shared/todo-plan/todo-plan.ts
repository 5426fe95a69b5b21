/** One step of the agent's own plan. */
export interface PlanStep {
  text: string;
  status: "done" | "active" | "pending";
}
