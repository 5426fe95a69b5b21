import { isElsewhere } from "../../../shared/places/place.ts";
import type { Layout } from "../kept/layout.ts";
import type { Session } from "../session/session.ts";

/**
 * Answers a function that shows a document of the session's folder beside the conversation; null when the folder is
 * on another machine.
 */
export function documentOpener(
  { layout }: { layout: Layout },
  session: Session,
): ((path: string) => void) | null {
  if (isElsewhere(session.folder.value)) return null;
  return (path) => {
    // Otherwise a file called "ata: maio.pdf" would be taken for a web address.
    session.document.value = /^[a-z][\w+.-]+:/i.test(path) ? `./${path}` : path;
    layout.panel.value = "preview";
  };
}
