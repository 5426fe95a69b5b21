/** Of one message, one answer, one server's catalogue and all tools of a child. */
export const MAX_BYTES = 16_777_216;
export const MAX_TOOLS = 4096;
/** Those under way at a time, on one connection and in each direction. */
export const MAX_REQUESTS = 32;
