/** The version of the connectors' protocol that this side speaks. */
export const MCP_PROTOCOL_VERSION = "2025-03-26";

/** The code of a refusal. To "tools/list" it comes from a server that has prompts or resources alone. */
export const METHOD_NOT_FOUND = -32_601;
