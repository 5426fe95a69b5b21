import { isElsewhere } from "../../shared/places/place.ts";
import type { Session } from "./session.ts";
import type { Workbench } from "./workbench.ts";

/** Shows a document of the session's folder beside the conversation; null when that folder is on another machine. */
export function documentOpener({ layout }: Workbench, session: Session): ((path: string) => void) | null {
  if (isElsewhere(session.folder.value)) return null;
  return (path) => {
    session.document.value = path;
    layout.panel.value = "preview";
  };
}
