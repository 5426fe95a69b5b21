import {
  boolean,
  check,
  enumeration,
  integer,
  json,
  lazy,
  list,
  literal,
  map,
  number,
  type ObjectSchema,
  object,
  optional,
  type Schema,
  string,
  tagged,
  type Unknown,
  union,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { ComparisonFilter, ComparisonFilterType, CompoundFilterType, Value } from "./filters.ts";

/** How a filter compares an attribute of a file with its value. */
export const FileSearchComparisonFilterType = ComparisonFilterType;
export type FileSearchComparisonFilterType = ComparisonFilterType;

/** What an attribute of a file can be compared with. */
export const FileSearchComparisonFilterValue = Value;
export type FileSearchComparisonFilterValue = Value;

/** Keeps the files whose attribute compares so with the value. */
export const FileSearchComparisonFilter = ComparisonFilter;
export type FileSearchComparisonFilter = ComparisonFilter;

/** Whether all filters of a compound must hold, or one of them. */
export const FileSearchCompoundFilterType = CompoundFilterType;
export type FileSearchCompoundFilterType = CompoundFilterType;

/** Joins filters, which may be compounds themselves. A filter that can't be read stays among them as unknown. */
export const FileSearchCompoundFilter: ObjectSchema<FileSearchCompoundFilter> = object({
  type: FileSearchCompoundFilterType,
  filters: list(lazy(() => FileSearchCompoundFilterFilters)),
});
export interface FileSearchCompoundFilter {
  type: FileSearchCompoundFilterType;
  filters: readonly FileSearchCompoundFilterFilters[];
}

/** A filter on the attributes of files, of any depth. */
export const FileSearchCompoundFilterFilters: Schema<FileSearchCompoundFilterFilters> = tagged(
  "type",
  FileSearchComparisonFilter,
  FileSearchCompoundFilter,
);
export type FileSearchCompoundFilterFilters =
  FileSearchComparisonFilter | FileSearchCompoundFilter | Unknown<"type">;

/** The filter of a file search tool. */
export const ToolDefinition4Filters = FileSearchCompoundFilterFilters;
export type ToolDefinition4Filters = FileSearchCompoundFilterFilters;

/** Picks tools of an MCP server by name or by whether they only read. */
export const MCPToolFilter = object({
  read_only: optional(boolean),
  tool_names: optional(list(string)),
});
export interface MCPToolFilter extends ValueOf<typeof MCPToolFilter> {}

/** The type of a function tool. */
export const ToolDefinition2Type = enumeration({ Function: "function" });
export type ToolDefinition2Type = ValueOf<typeof ToolDefinition2Type>;

/** A function that the caller runs; `parameters` is its JSON schema. */
export const ToolDefinition2 = object({
  type: ToolDefinition2Type,
  name: string,
  description: optional(string),
  strict: optional(boolean),
  defer_loading: optional(boolean),
  parameters: map(json),
});
export interface ToolDefinition2 extends ValueOf<typeof ToolDefinition2> {}

/** The type of a file search tool with vector stores. */
export const ToolDefinition4Type = enumeration({ FileSearch: "file_search" });
export type ToolDefinition4Type = ValueOf<typeof ToolDefinition4Type>;

/** How file search results are ranked, and from which score on they count. */
export const ToolDefinitionRankingOptions = object({
  ranker: optional(string),
  score_threshold: optional(number),
});
export interface ToolDefinitionRankingOptions extends ValueOf<typeof ToolDefinitionRankingOptions> {}

/** Search in the files of vector stores. */
export const ToolDefinition4 = object({
  type: ToolDefinition4Type,
  vector_store_ids: list(string),
  filters: optional(ToolDefinition4Filters),
  max_num_results: optional(integer),
  ranking_options: optional(ToolDefinitionRankingOptions),
});
export interface ToolDefinition4 extends ValueOf<typeof ToolDefinition4> {}

/** The types of a web search tool: the current one and its dated and preview versions. */
export const ToolDefinitionType = enumeration({
  WebSearch: "web_search",
  WebSearch20250826: "web_search_2025_08_26",
  WebSearchPreview: "web_search_preview",
  WebSearchPreview20250311: "web_search_preview_2025_03_11",
});
export type ToolDefinitionType = ValueOf<typeof ToolDefinitionType>;

/** How much of the search results the model gets to read. */
export const ToolDefinitionSearchContextSize = enumeration({ Low: "low", Medium: "medium", High: "high" });
export type ToolDefinitionSearchContextSize = ValueOf<typeof ToolDefinitionSearchContextSize>;

/** The only precision in which a user's place is told. */
export const ToolDefinition1Type = enumeration({ Approximate: "approximate" });
export type ToolDefinition1Type = ValueOf<typeof ToolDefinition1Type>;

/** Roughly where the user is, so that a web search finds what is near. */
export const ToolDefinitionUserLocation = object({
  type: optional(ToolDefinition1Type),
  city: optional(string),
  country: optional(string),
  region: optional(string),
  timezone: optional(string),
});
export interface ToolDefinitionUserLocation extends ValueOf<typeof ToolDefinitionUserLocation> {}

/** The domains to which a web search keeps. */
export const ToolDefinitionFilters = object({
  allowed_domains: optional(list(string)),
});
export interface ToolDefinitionFilters extends ValueOf<typeof ToolDefinitionFilters> {}

/** Search in the web. */
export const ToolDefinition1 = object({
  type: ToolDefinitionType,
  search_context_size: optional(ToolDefinitionSearchContextSize),
  user_location: optional(ToolDefinitionUserLocation),
  filters: optional(ToolDefinitionFilters),
});
export interface ToolDefinition1 extends ValueOf<typeof ToolDefinition1> {}

/** The tools of the gateway that need no settings. */
export const ToolDefinition5Type = enumeration({
  FileSearch: "file_search",
  CodeInterpreter: "code_interpreter",
  ImageGeneration: "image_generation",
  ComputerUsePreview: "computer_use_preview",
});
export type ToolDefinition5Type = ValueOf<typeof ToolDefinition5Type>;

/** A tool of the gateway, named by its type alone. */
export const ToolDefinition5 = object({
  type: ToolDefinition5Type,
});
export interface ToolDefinition5 extends ValueOf<typeof ToolDefinition5> {}

/** The type of the sleep tool. */
export const ToolDefinition6Type = enumeration({ Sleep: "sleep" });
export type ToolDefinition6Type = ValueOf<typeof ToolDefinition6Type>;

/** Lets the agent wait. */
export const ToolDefinition6 = object({
  type: ToolDefinition6Type,
});
export interface ToolDefinition6 extends ValueOf<typeof ToolDefinition6> {}

/** Whether an agent may change a memory store or only read it. */
export const EnvironmentAccess = enumeration({ ReadOnly: "read_only", ReadWrite: "read_write" });
export type EnvironmentAccess = ValueOf<typeof EnvironmentAccess>;

/** Whether an agent may change a memory store in a container that stands already. */
export const ToolDefinitionEnvironmentAccess = EnvironmentAccess;
export type ToolDefinitionEnvironmentAccess = EnvironmentAccess;

/** A memory store that the shell's container shows the agent. */
export const MemoryStores = object({
  store_id: string,
  label: string,
  access: withDefault(EnvironmentAccess, "read_only"),
  description: optional(string),
  instructions: optional(string),
});
export interface MemoryStores extends ValueOf<typeof MemoryStores> {}

/** A memory store that a container that stands already shows the agent. */
export const EnvironmentMemoryStores = MemoryStores;
export type EnvironmentMemoryStores = MemoryStores;

/** A container that the gateway makes for the shell. */
export const Environment1 = object({
  type: literal("container_auto"),
  network_policy: optional(json),
  skills: optional(list(json)),
  memory_stores: optional(list(MemoryStores)),
});
export interface Environment1 extends ValueOf<typeof Environment1> {}

/** A container that stands already. */
export const Environment2 = object({
  type: literal("container_reference"),
  container_id: string,
  network_policy: optional(json),
  skills: optional(list(json)),
  memory_stores: optional(list(EnvironmentMemoryStores)),
});
export interface Environment2 extends ValueOf<typeof Environment2> {}

/** Where the commands of a shell tool run. */
export const Environment = tagged("type", Environment1, Environment2);
export type Environment = ValueOf<typeof Environment>;

/** The type of the shell tool. */
export const ToolDefinition7Type = enumeration({ Shell: "shell" });
export type ToolDefinition7Type = ValueOf<typeof ToolDefinition7Type>;

/** Runs shell commands. */
export const Seven = object({
  type: ToolDefinition7Type,
  environment: optional(Environment),
});
export interface Seven extends ValueOf<typeof Seven> {}

/** The type of an MCP tool. */
export const ThreeType = enumeration({ Mcp: "mcp" });
export type ThreeType = ValueOf<typeof ThreeType>;

/** The type of an MCP tool whose server is named by its id. */
export const ToolDefinition3Type = ThreeType;
export type ToolDefinition3Type = ThreeType;

/** One rule for all tools of an MCP server: ask before every call, or never. */
export const RequireApproval1 = enumeration({ Always: "always", Never: "never" });
export type RequireApproval1 = ValueOf<typeof RequireApproval1>;

/** Which tools of an MCP server need approval before a call, and which never do. */
export const RequireApproval2 = object({
  always: optional(MCPToolFilter),
  never: optional(MCPToolFilter),
});
export interface RequireApproval2 extends ValueOf<typeof RequireApproval2> {}

/** When a call of an MCP tool waits for approval. */
export const RequireApproval = union(RequireApproval1, RequireApproval2);
export type RequireApproval = ValueOf<typeof RequireApproval>;

/** One approval rule for all tools of a server named by its id. */
export const ToolDefinitionRequireApproval1 = RequireApproval1;
export type ToolDefinitionRequireApproval1 = RequireApproval1;

/** The approval rule by tools of a server named by its id. */
export const ToolDefinitionRequireApproval2 = RequireApproval2;
export type ToolDefinitionRequireApproval2 = RequireApproval2;

/** The approval rule of a server named by its id. */
export const ThreeRequireApproval = RequireApproval;
export type ThreeRequireApproval = RequireApproval;

/** The tools of an MCP server that the agent may call: their names, or a filter. */
export const ThreeAllowedTools = union(list(string), MCPToolFilter);
export type ThreeAllowedTools = ValueOf<typeof ThreeAllowedTools>;

/** The tools that the agent may call on a server named by its id. */
export const ToolDefinition3AllowedTools = ThreeAllowedTools;
export type ToolDefinition3AllowedTools = ThreeAllowedTools;

/** The tools of an MCP server that goes by its label. */
export const Three1 = object({
  type: ThreeType,
  server_label: string,
  mcp_server_id: optional(string),
  mcp_credential_id: optional(string),
  server_url: optional(string),
  server_description: optional(string),
  authorization: optional(string),
  require_approval: optional(RequireApproval),
  allowed_tools: optional(ThreeAllowedTools),
  headers: optional(map(string)),
});
export interface Three1 extends ValueOf<typeof Three1> {}

/** The tools of an MCP server that the gateway knows by its id. */
export const Three2 = object({
  type: ToolDefinition3Type,
  server_label: optional(string),
  mcp_server_id: string,
  mcp_credential_id: optional(string),
  server_url: optional(string),
  server_description: optional(string),
  authorization: optional(string),
  require_approval: optional(ThreeRequireApproval),
  allowed_tools: optional(ToolDefinition3AllowedTools),
  headers: optional(map(string)),
});
export interface Three2 extends ValueOf<typeof Three2> {}

/** The tools of an MCP server. */
export const ToolDefinition3 = union(Three1, Three2);
export type ToolDefinition3 = ValueOf<typeof ToolDefinition3>;

/**
 * File search as a tool without settings. One that names vector stores, but that its own model refuses,
 * must not pass for this: cut down to its type, it would lose the stores of a saved agent.
 */
const FileSearchWithoutStores = object({
  type: literal("file_search"),
  vector_store_ids: optional(check<never>("expected a valid file search", () => false)),
});
const OtherToolDefinition5 = object({
  type: literal("code_interpreter", "image_generation", "computer_use_preview"),
});

/** A tool of an agent that the gateway stores and runs. */
export const ToolDefinition = union(
  ToolDefinition2,
  ToolDefinition4,
  ToolDefinition1,
  FileSearchWithoutStores,
  OtherToolDefinition5,
  ToolDefinition6,
  Seven,
  Three1,
  Three2,
);
export type ToolDefinition = ValueOf<typeof ToolDefinition>;

/** Whether the model may call one of the allowed tools, or must. */
export const Mode = enumeration({ Auto: "auto", Required: "required" });
export type Mode = ValueOf<typeof Mode>;

/** One allowed tool, by its type and, where that is not enough, its name or its server. */
export const AllowedToolsTools = object({
  type: string,
  name: optional(string),
  server_label: optional(string),
});
export interface AllowedToolsTools extends ValueOf<typeof AllowedToolsTools> {}

/** A tool choice that leaves the model some of its tools. */
export const AllowedTools = object({
  type: literal("allowed_tools"),
  mode: Mode,
  tools: list(AllowedToolsTools),
});
export interface AllowedTools extends ValueOf<typeof AllowedTools> {}
