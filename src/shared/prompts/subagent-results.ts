// How the results of subagents stand in the conversation of the agent that they work for.

/** Begins a message that the host writes by itself. */
export const RESULT_MESSAGE_START = "Subagent result. Delivery ID: ";
/** Begins what the host adds to a request that names a subagent. */
export const REQUESTED_RESULT_START = "\n\nExplicitly requested subagent ";
