// The texts that introduce subagents' results in the conversation of the agent that gets them.

/** The beginning of a message that the host writes itself. */
export const RESULT_MESSAGE_START = "Subagent result. Delivery ID: ";
/** The beginning of what the host adds to a request that names a subagent. */
export const REQUESTED_RESULT_START = "\n\nExplicitly requested subagent ";
