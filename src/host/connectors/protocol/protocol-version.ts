/** The version of the connectors' protocol that this side speaks. */
export const MCP_PROTOCOL_VERSION = "2025-03-26";
