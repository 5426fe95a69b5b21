/** The release of the agent on all remote hosts. */
export const HARNESS_VERSION = "17.2.12";
/** The version of Node.js that runs the program on a remote host. */
export const REMOTE_NODE_VERSION = "24.14.0";
export const REMOTE_NODE_MAJOR = 24;
