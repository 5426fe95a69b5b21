import { useWorkbench } from "../../store/workbench.ts";
import { PaneGrid } from "./panes.tsx";
import "../../ui/conversation/conversation.css";

/** Conversations with the agent, or the place where one begins. */
export function Code() {
  return useWorkbench().go.place.value.tab === "agent" ? <PaneGrid /> : null;
}
