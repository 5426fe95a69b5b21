/** The agent's release that a remote host runs, the same everywhere. */
export const HARNESS_VERSION = "17.2.12";
/** The interpreter of the program that serves a remote folder. */
export const REMOTE_NODE_VERSION = "24.14.0";
export const REMOTE_NODE_MAJOR = 24;
