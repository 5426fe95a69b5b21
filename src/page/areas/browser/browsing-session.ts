import { isElsewhere } from "../../../shared/places/place.ts";
import type { Session } from "../../store/session/session.ts";
import type { Workbench } from "../../store/workbench.ts";

/**
 * The session whose agent may use the pages in the panel; null when only the person's own pages are shown. An agent
 * on another machine has no browser, and an archived session has no pages.
 */
export const browsingSession = (
  { sessions }: Pick<Workbench, "sessions">,
  session: Session,
): string | null =>
  isElsewhere(session.folder.value) || sessions.metaOf(session)?.archived ? null : session.id.value;
