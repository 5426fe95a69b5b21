import { isElsewhere } from "../../../shared/places/place.ts";
import type { Session } from "../../store/session/session.ts";
import type { Workbench } from "../../store/workbench.ts";

/**
 * The session whose agent may use the pages beside it; null when one sees only one's own. An agent elsewhere has no
 * browser, and an archived session no pages: the panel would go on with those of the session before.
 */
export const browsingSession = (
  { sessions }: Pick<Workbench, "sessions">,
  session: Session,
): string | null =>
  isElsewhere(session.folder.value) || sessions.metaOf(session)?.archived ? null : session.id.value;
