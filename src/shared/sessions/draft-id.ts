/** The beginning of ids of sessions that don't exist yet. */
export const DRAFT_PREFIX = "draft-";

/** Whether this is the id of a session that doesn't exist yet. */
export const isUnbegun = (sessionId: string) => sessionId.startsWith(DRAFT_PREFIX);
