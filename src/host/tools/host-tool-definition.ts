import type { JsonRecord } from "../../shared/text/json-values.ts";

/** A tool that the host offers the agent. */
export interface HostToolDefinition {
  name: string;
  label: string;
  loadMode: "full";
  /** Read by the model: what the tool does and when to use it. */
  description: string;
  /** The JSON Schema of the arguments. */
  parameters: JsonRecord;
  /** Registration does not wait until the child lists this tool as active. */
  hidden?: boolean;
}

export interface HostToolResult {
  content: JsonRecord[];
  isError?: boolean;
  [further: string]: unknown;
}
