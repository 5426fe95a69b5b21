/** Limit for one message, one answer, one server's catalogue and all tools of a child. */
export const MAX_BYTES = 16_777_216;
/** Limit for what a program logs between two messages: reading more would hold up the whole host. */
export const MAX_LOG_BYTES = 4_194_304;
export const MAX_TOOLS = 4096;
/** How long a connector's program may install itself before its first answer. Ended earlier, it would begin anew. */
export const INSTALL_MS = 600_000;
/** Requests under way at a time, for each connection and direction. */
export const MAX_REQUESTS = 32;
