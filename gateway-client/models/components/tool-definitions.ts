import {
  boolean,
  enumeration,
  type InputOf,
  integer,
  json,
  list,
  literal,
  map,
  number,
  object,
  optional,
  string,
  tagged,
  union,
  type ValueOf,
  whole,
  withDefault,
} from "../../lib/schema.ts";
import { MCPToolFilter } from "./agent-tools.ts";
import { ComputerUseToolDefinition } from "./computer-use.ts";
import { ComparisonFilter, CompoundFilter } from "./filters.ts";
import { OutputFormat } from "./images.ts";
import { ShellToolDefinition } from "./shell-environments.ts";
import { CodeInterpreterToolDefinition } from "./tool-calls.ts";

/** The notation of a grammar. */
export const Syntax = enumeration({ Lark: "lark", Regex: "regex" });
export type Syntax = ValueOf<typeof Syntax>;

/** The input of a custom tool follows a grammar. */
export const GrammarFormat = object({
  type: literal("grammar"),
  definition: string,
  syntax: Syntax,
});
export interface GrammarFormat extends ValueOf<typeof GrammarFormat> {}

/** The input of a custom tool is free text. */
export const TextFormat = object({
  type: literal("text"),
});
export interface TextFormat extends ValueOf<typeof TextFormat> {}

/** What the input of a custom tool looks like; another form arrives as unknown. */
export const CustomToolFormat = tagged("type", TextFormat, GrammarFormat);
export type CustomToolFormat = ValueOf<typeof CustomToolFormat>;

/** A tool of the caller's own whose input is text. */
export const CustomToolDefinition = object({
  type: literal("custom"),
  name: string,
  description: optional(string),
  format: optional(CustomToolFormat),
});
export interface CustomToolDefinition extends ValueOf<typeof CustomToolDefinition> {}

/** How the results of a file search are ranked. */
export const RankingOptions = object({
  ranker: optional(string),
  score_threshold: optional(number),
});
export interface RankingOptions extends ValueOf<typeof RankingOptions> {}

/** Which files a search may find, by their attributes; conditions nest to any depth. */
export const FileSearchToolDefinitionFilters = union(ComparisonFilter, CompoundFilter);
export type FileSearchToolDefinitionFilters = InputOf<typeof FileSearchToolDefinitionFilters>;

/** Searches vector stores. */
export const FileSearchToolDefinition = object({
  type: literal("file_search"),
  vector_store_ids: list(string),
  filters: optional(FileSearchToolDefinitionFilters),
  max_num_results: optional(integer),
  ranking_options: optional(RankingOptions),
});
export interface FileSearchToolDefinition extends InputOf<typeof FileSearchToolDefinition> {}

/** A function of the caller's own whose input is JSON. */
export const FunctionToolDefinition = object({
  type: literal("function"),
  name: string,
  parameters: map(json),
  strict: boolean,
  description: optional(string),
  defer_loading: optional(boolean),
});
export interface FunctionToolDefinition extends ValueOf<typeof FunctionToolDefinition> {}

/** Lets the model search its history. */
export const HistoryToolDefinition = object({
  type: literal("history"),
});
export interface HistoryToolDefinition extends ValueOf<typeof HistoryToolDefinition> {}

/** A shell that the caller runs. */
export const LocalShellToolDefinition = object({
  type: literal("local_shell"),
});
export interface LocalShellToolDefinition extends ValueOf<typeof LocalShellToolDefinition> {}

/** Lets a model that works in the background wait. */
export const SleepToolDefinition = object({
  type: literal("sleep"),
});
export interface SleepToolDefinition extends ValueOf<typeof SleepToolDefinition> {}

/** The hosted tools that can be named without settings. */
export const HostedToolDefinitionType = enumeration({
  FileSearch: "file_search",
  WebSearchPreview: "web_search_preview",
  ComputerUsePreview: "computer_use_preview",
  CodeInterpreter: "code_interpreter",
  ImageGeneration: "image_generation",
});
export type HostedToolDefinitionType = ValueOf<typeof HostedToolDefinitionType>;

/** A tool of the gateway's own, without settings. */
export const HostedToolDefinition = object({
  type: HostedToolDefinitionType,
});
export interface HostedToolDefinition extends ValueOf<typeof HostedToolDefinition> {}

/** The area of an image that may change, as an uploaded file or by its address. */
export const InputImageMask = object({
  file_id: optional(string),
  image_url: optional(string),
});
export interface InputImageMask extends ValueOf<typeof InputImageMask> {}

/** Whether an image has a background. */
export const Background = enumeration({ Transparent: "transparent", Opaque: "opaque", Auto: "auto" });
export type Background = ValueOf<typeof Background>;

/** How closely an image follows the one it was made from. */
export const InputFidelity = enumeration({ High: "high", Low: "low" });
export type InputFidelity = ValueOf<typeof InputFidelity>;

/** How strictly images are checked. */
export const Moderation = enumeration({ Auto: "auto", Low: "low", None: "none" });
export type Moderation = ValueOf<typeof Moderation>;

/** How much care goes into an image. */
export const ImageGenerationToolDefinitionQuality = enumeration({
  Low: "low",
  Medium: "medium",
  High: "high",
  Auto: "auto",
});
export type ImageGenerationToolDefinitionQuality = ValueOf<typeof ImageGenerationToolDefinitionQuality>;

/** The size of an image in pixels. */
export const ImageGenerationToolDefinitionSize = enumeration({
  OneThousandAndTwentyFourx1024: "1024x1024",
  OneThousandAndTwentyFourx1536: "1024x1536",
  OneThousandFiveHundredAndThirtySixx1024: "1536x1024",
  Auto: "auto",
});
export type ImageGenerationToolDefinitionSize = ValueOf<typeof ImageGenerationToolDefinitionSize>;

/** Makes images. */
export const ImageGenerationToolDefinition = object({
  type: literal("image_generation"),
  background: withDefault(Background, "auto"),
  input_fidelity: withDefault(InputFidelity, "low"),
  input_image_mask: optional(InputImageMask),
  model: withDefault(string, "auto"),
  moderation: withDefault(Moderation, "auto"),
  output_compression: withDefault(integer, 100),
  output_format: withDefault(OutputFormat, "png"),
  partial_images: withDefault(integer, 0),
  quality: withDefault(ImageGenerationToolDefinitionQuality, "auto"),
  size: withDefault(ImageGenerationToolDefinitionSize, "auto"),
  prompt_guard: optional(string),
});
export interface ImageGenerationToolDefinition extends ValueOf<typeof ImageGenerationToolDefinition> {}

/** The tools of a server that the model may use: a list of names, or a choice. */
export const MCPToolDefinitionAllowedTools = union(list(string), MCPToolFilter);
export type MCPToolDefinitionAllowedTools = InputOf<typeof MCPToolDefinitionAllowedTools>;

/** The ready-made connectors that an MCP tool can name instead of a server. */
export const ConnectorId = enumeration({
  ConnectorDropbox: "connector_dropbox",
  ConnectorGmail: "connector_gmail",
  ConnectorGooglecalendar: "connector_googlecalendar",
  ConnectorGoogledrive: "connector_googledrive",
  ConnectorMicrosoftteams: "connector_microsoftteams",
  ConnectorOutlookcalendar: "connector_outlookcalendar",
  ConnectorOutlookemail: "connector_outlookemail",
  ConnectorSharepoint: "connector_sharepoint",
});
export type ConnectorId = ValueOf<typeof ConnectorId>;

/** The tools of an MCP server, named by its address, its label, its registration or a connector. */
export const MCPToolDefinition = object({
  type: literal("mcp"),
  server_label: optional(string),
  mcp_server_id: optional(string),
  mcp_credential_id: optional(string),
  allowed_tools: optional(MCPToolDefinitionAllowedTools),
  authorization: optional(string),
  connector_id: optional(ConnectorId),
  headers: optional(map(string)),
  require_approval: optional(json),
  server_description: optional(string),
  server_url: optional(string),
});
export interface MCPToolDefinition extends InputOf<typeof MCPToolDefinition> {}

/** Which MCP tools always need approval and which never do. */
export const MCPToolApprovalFilter = object({
  always: optional(MCPToolFilter),
  never: optional(MCPToolFilter),
});
export interface MCPToolApprovalFilter extends InputOf<typeof MCPToolApprovalFilter> {}

/** The approximate place of the user, for localised search results. */
export const UserLocation = object({
  type: withDefault(literal("approximate"), "approximate"),
  city: optional(string),
  country: optional(string),
  region: optional(string),
  timezone: optional(string),
});
export interface UserLocation extends ValueOf<typeof UserLocation> {}

/** Restricts a web search to some domains. */
export const WebSearchFilters = object({
  allowed_domains: optional(list(string)),
});
export interface WebSearchFilters extends ValueOf<typeof WebSearchFilters> {}

/** The names of the web search's preview form. */
export const WebSearchPreviewToolDefinitionType = enumeration({
  WebSearchPreview: "web_search_preview",
  WebSearchPreview20250311: "web_search_preview_2025_03_11",
});
export type WebSearchPreviewToolDefinitionType = ValueOf<typeof WebSearchPreviewToolDefinitionType>;

/** How much of what was found the model gets to read. */
export const SearchContextSize = enumeration({ Low: "low", Medium: "medium", High: "high" });
export type SearchContextSize = ValueOf<typeof SearchContextSize>;

/** Searches the web, in the preview form of the tool. */
export const WebSearchPreviewToolDefinition = object({
  type: WebSearchPreviewToolDefinitionType,
  search_context_size: optional(SearchContextSize),
  user_location: optional(UserLocation),
});
export interface WebSearchPreviewToolDefinition extends ValueOf<typeof WebSearchPreviewToolDefinition> {}

/** The names of the web search. */
export const WebSearchToolDefinitionType = enumeration({
  WebSearch: "web_search",
  WebSearch20250826: "web_search_2025_08_26",
});
export type WebSearchToolDefinitionType = ValueOf<typeof WebSearchToolDefinitionType>;

/** Searches the web. */
export const WebSearchToolDefinition = object({
  type: WebSearchToolDefinitionType,
  filters: optional(WebSearchFilters),
  search_context_size: withDefault(SearchContextSize, "medium"),
  user_location: optional(UserLocation),
});
export interface WebSearchToolDefinition extends ValueOf<typeof WebSearchToolDefinition> {}

/** A tool that the model may call. Where two fit, the first counts: the one by type alone stands late. */
export const Tools = union(
  FunctionToolDefinition,
  ComputerUseToolDefinition,
  FileSearchToolDefinition,
  CodeInterpreterToolDefinition,
  CustomToolDefinition,
  WebSearchToolDefinition,
  MCPToolDefinition,
  ImageGenerationToolDefinition,
  LocalShellToolDefinition,
  ShellToolDefinition,
  WebSearchPreviewToolDefinition,
  whole(HostedToolDefinition),
  SleepToolDefinition,
  HistoryToolDefinition,
);
export type Tools = InputOf<typeof Tools>;

/** Further names of the forms above, one for each model that uses them. */
export {
  HostedToolDefinitionType as HostedToolChoiceType,
  SearchContextSize as WebSearchPreviewToolDefinitionSearchContextSize,
  Tools as LivekitTokenRequestTools,
};
