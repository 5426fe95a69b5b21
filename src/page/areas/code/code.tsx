import { useWorkbench } from "../../store/workbench.ts";
import { PaneGrid } from "./panes.tsx";
import "../../ui/conversation/conversation.css";

/** Shows the conversations with the agent, or the start of a new one. */
export function Code() {
  return useWorkbench().go.place.value.tab === "agent" ? <PaneGrid /> : null;
}
