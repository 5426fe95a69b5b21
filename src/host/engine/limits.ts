/** Far more than years of work fill: it only ends the reading of an agent that always has one more page. */
export const MAX_TIMELINE_PAGES = 10_000;
export const TIMELINE_PAGE_SIZE = 200;
export const MAX_TIMELINE_RECORDS = MAX_TIMELINE_PAGES * TIMELINE_PAGE_SIZE;
export const MAX_TIMELINE_BYTES = 8 * 1024 * 1024;

/** How long a request waits at the most for the account whose preferences it is to have. */
export const ACCOUNT_WAIT_MS = 3_000;
/** How long a child that has handed out a history waits for a request. */
export const READER_KEPT_MS = 60_000;
/** How often the sessions that are being worked on are marked as such. */
export const WORK_MARKED_MS = 60_000;
/** How often a running turn notes the time, which tells after a crash when it was cut off. */
export const ALIVE_MARKED_MS = 1_000;
/** How often what the agent is writing is noted, which is shown if the host is killed. */
export const WRITING_NOTED_MS = 3_000;
/** How long a cancelled child has to acknowledge before it is stopped. */
export const ABORT_TIMEOUT_MS = 10_000;
/** How long an ended run gets to go on with a message that was still on its way to it. */
export const STEER_GRACE_MS = 250;

export const STARTUP_EARLY_FRAME_LIMIT = 256;
export const STARTUP_EARLY_FRAME_BYTES = 4 * 1024 * 1024;

export const OMP_RETENTION_LIMITS = Object.freeze({
  activeToolCount: 256,
  activeToolBytes: 4 * 1024 * 1024,
  canonicalPartBytes: 512 * 1024,
});
/** Room in each part for the note that it was cut. */
const PART_MARKER_RESERVE_BYTES = 128;
export const PART_CONTENT_BYTES = OMP_RETENTION_LIMITS.canonicalPartBytes - PART_MARKER_RESERVE_BYTES;
