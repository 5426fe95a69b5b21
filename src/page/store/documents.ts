import type { Session } from "./session.ts";
import type { Workbench } from "./workbench.ts";

/** Shows a document of the session's folder beside the conversation. */
export function openDocument({ layout }: Workbench, session: Session, path: string): void {
  session.document.value = path;
  layout.panel.value = "preview";
}
