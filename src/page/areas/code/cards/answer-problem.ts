import { useEffect, useState } from "preact/hooks";
import type { Session } from "../../../store/session/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";

/** Why an answer could not be delivered; cleared when the session's host can be reached again. */
export function useAnswerProblem({ folder }: Session): [string, (problem: string) => void] {
  const [problem, setProblem] = useState("");
  const reach = useWorkbench().hosts.reach(folder.value);
  useEffect(() => setProblem(""), [reach]);
  return [problem, setProblem];
}
