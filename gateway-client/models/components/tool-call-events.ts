import {
  enumeration,
  integer,
  list,
  literal,
  number,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";

/** The call that an event is about, and the event's number in its stream. */
const call = {
  sequence_number: integer,
  item_id: string,
  output_index: integer,
};

/** The next piece of a function's arguments. */
export const ResponseFunctionCallArgumentsDeltaEvent = object({
  type: literal("response.function_call_arguments.delta"),
  ...call,
  delta: string,
});
export interface ResponseFunctionCallArgumentsDeltaEvent
  extends ValueOf<typeof ResponseFunctionCallArgumentsDeltaEvent> {}

/** The name and the whole arguments of a called function. */
export const ResponseFunctionCallArgumentsDoneEvent = object({
  type: literal("response.function_call_arguments.done"),
  ...call,
  name: string,
  arguments: string,
});
export interface ResponseFunctionCallArgumentsDoneEvent
  extends ValueOf<typeof ResponseFunctionCallArgumentsDoneEvent> {}

/** The next piece of an MCP tool's arguments. */
export const ResponseMCPCallArgumentsDeltaEvent = object({
  type: literal("response.mcp_call_arguments.delta"),
  ...call,
  delta: string,
});
export interface ResponseMCPCallArgumentsDeltaEvent
  extends ValueOf<typeof ResponseMCPCallArgumentsDeltaEvent> {}

/** The whole arguments of an MCP tool. */
export const ResponseMCPCallArgumentsDoneEvent = object({
  type: literal("response.mcp_call_arguments.done"),
  ...call,
  arguments: string,
});
export interface ResponseMCPCallArgumentsDoneEvent
  extends ValueOf<typeof ResponseMCPCallArgumentsDoneEvent> {}

/** The next piece of the code to run. */
export const ResponseCodeInterpreterCallCodeDeltaEvent = object({
  type: literal("response.code_interpreter_call_code.delta"),
  ...call,
  delta: string,
});
export interface ResponseCodeInterpreterCallCodeDeltaEvent
  extends ValueOf<typeof ResponseCodeInterpreterCallCodeDeltaEvent> {}

/** The whole code to run. */
export const ResponseCodeInterpreterCallCodeDoneEvent = object({
  type: literal("response.code_interpreter_call_code.done"),
  ...call,
  code: string,
});
export interface ResponseCodeInterpreterCallCodeDoneEvent
  extends ValueOf<typeof ResponseCodeInterpreterCallCodeDoneEvent> {}

/** The next piece of a custom tool's input. */
export const ResponseCustomToolCallInputDeltaEvent = object({
  type: literal("response.custom_tool_call_input.delta"),
  ...call,
  delta: string,
});
export interface ResponseCustomToolCallInputDeltaEvent
  extends ValueOf<typeof ResponseCustomToolCallInputDeltaEvent> {}

/** The whole input of a custom tool. */
export const ResponseCustomToolCallInputDoneEvent = object({
  type: literal("response.custom_tool_call_input.done"),
  ...call,
  input: string,
});
export interface ResponseCustomToolCallInputDoneEvent
  extends ValueOf<typeof ResponseCustomToolCallInputDoneEvent> {}

/** A file search begins. */
export const ResponseFileSearchCallInProgressEvent = object({
  type: literal("response.file_search_call.in_progress"),
  ...call,
});
export interface ResponseFileSearchCallInProgressEvent
  extends ValueOf<typeof ResponseFileSearchCallInProgressEvent> {}

/** A file search looks through the files. */
export const ResponseFileSearchCallSearchingEvent = object({
  type: literal("response.file_search_call.searching"),
  ...call,
});
export interface ResponseFileSearchCallSearchingEvent
  extends ValueOf<typeof ResponseFileSearchCallSearchingEvent> {}

/** A file search is complete. */
export const ResponseFileSearchCallCompletedEvent = object({
  type: literal("response.file_search_call.completed"),
  ...call,
});
export interface ResponseFileSearchCallCompletedEvent
  extends ValueOf<typeof ResponseFileSearchCallCompletedEvent> {}

/** What a web search looks for. */
export const Args = object({
  query: string,
  location: optional(string),
  language: optional(string),
  country: optional(string),
});
export interface Args extends ValueOf<typeof Args> {}

/** A web search begins. */
export const ResponseWebSearchCallInProgressEvent = object({
  type: literal("response.web_search_call.in_progress"),
  ...call,
  args: optional(Args),
});
export interface ResponseWebSearchCallInProgressEvent
  extends ValueOf<typeof ResponseWebSearchCallInProgressEvent> {}

/** A web search looks through the web. */
export const ResponseWebSearchCallSearchingEvent = object({
  type: literal("response.web_search_call.searching"),
  ...call,
});
export interface ResponseWebSearchCallSearchingEvent
  extends ValueOf<typeof ResponseWebSearchCallSearchingEvent> {}

/** A web search is complete. */
export const ResponseWebSearchCallCompletedEvent = object({
  type: literal("response.web_search_call.completed"),
  ...call,
  function_call_output: optional(string),
});
export interface ResponseWebSearchCallCompletedEvent
  extends ValueOf<typeof ResponseWebSearchCallCompletedEvent> {}

/** What a search of the history looks for. */
export const ResponseHistoryCallInProgressEventArgs = object({
  query: string,
});
export interface ResponseHistoryCallInProgressEventArgs
  extends ValueOf<typeof ResponseHistoryCallInProgressEventArgs> {}

/** A search of the history begins. */
export const ResponseHistoryCallInProgressEvent = object({
  type: literal("response.history_call.in_progress"),
  ...call,
  args: optional(ResponseHistoryCallInProgressEventArgs),
});
export interface ResponseHistoryCallInProgressEvent
  extends ValueOf<typeof ResponseHistoryCallInProgressEvent> {}

/** A search looks through the history. */
export const ResponseHistoryCallSearchingEvent = object({
  type: literal("response.history_call.searching"),
  ...call,
});
export interface ResponseHistoryCallSearchingEvent
  extends ValueOf<typeof ResponseHistoryCallSearchingEvent> {}

/** A search of the history is complete. */
export const ResponseHistoryCallCompletedEvent = object({
  type: literal("response.history_call.completed"),
  ...call,
  function_call_output: optional(string),
});
export interface ResponseHistoryCallCompletedEvent
  extends ValueOf<typeof ResponseHistoryCallCompletedEvent> {}

/** How long the model means to sleep, and why. */
export const ResponseSleepCallInProgressEventArgs = object({
  duration_seconds: optional(integer),
  wake_at: optional(string),
  reason: optional(string),
});
export interface ResponseSleepCallInProgressEventArgs
  extends ValueOf<typeof ResponseSleepCallInProgressEventArgs> {}

/** The model is about to sleep. */
export const ResponseSleepCallInProgressEvent = object({
  type: literal("response.sleep_call.in_progress"),
  ...call,
  args: optional(ResponseSleepCallInProgressEventArgs),
});
export interface ResponseSleepCallInProgressEvent extends ValueOf<typeof ResponseSleepCallInProgressEvent> {}

/** The model sleeps. */
export const ResponseSleepCallSleepingEvent = object({
  type: literal("response.sleep_call.sleeping"),
  ...call,
  wake_at: optional(string),
});
export interface ResponseSleepCallSleepingEvent extends ValueOf<typeof ResponseSleepCallSleepingEvent> {}

/** How a sleep ended. */
export const ResponseSleepCallCompletedEventStatus = enumeration({
  Woke: "woke",
  Interrupted: "interrupted",
  Cancelled: "cancelled",
});
export type ResponseSleepCallCompletedEventStatus = ValueOf<typeof ResponseSleepCallCompletedEventStatus>;

/** The model sleeps no longer. */
export const ResponseSleepCallCompletedEvent = object({
  type: literal("response.sleep_call.completed"),
  ...call,
  function_call_output: optional(string),
  status: optional(ResponseSleepCallCompletedEventStatus),
});
export interface ResponseSleepCallCompletedEvent extends ValueOf<typeof ResponseSleepCallCompletedEvent> {}

/** What a search for tools looks for. */
export const ResponseToolSearchCallInProgressEventArgs = object({
  query: string,
  max_results: optional(number),
});
export interface ResponseToolSearchCallInProgressEventArgs
  extends ValueOf<typeof ResponseToolSearchCallInProgressEventArgs> {}

/** A search for tools begins. */
export const ResponseToolSearchCallInProgressEvent = object({
  type: literal("response.tool_search_call.in_progress"),
  ...call,
  args: optional(ResponseToolSearchCallInProgressEventArgs),
});
export interface ResponseToolSearchCallInProgressEvent
  extends ValueOf<typeof ResponseToolSearchCallInProgressEvent> {}

/** A search looks through the tools. */
export const ResponseToolSearchCallSearchingEvent = object({
  type: literal("response.tool_search_call.searching"),
  ...call,
});
export interface ResponseToolSearchCallSearchingEvent
  extends ValueOf<typeof ResponseToolSearchCallSearchingEvent> {}

/** A search for tools is complete. */
export const ResponseToolSearchCallCompletedEvent = object({
  type: literal("response.tool_search_call.completed"),
  ...call,
  function_call_output: optional(string),
});
export interface ResponseToolSearchCallCompletedEvent
  extends ValueOf<typeof ResponseToolSearchCallCompletedEvent> {}

/** What an image is to show. */
export const ResponseImageGenerationCallInProgressEventArgs = object({
  prompt: string,
});
export interface ResponseImageGenerationCallInProgressEventArgs
  extends ValueOf<typeof ResponseImageGenerationCallInProgressEventArgs> {}

/** An image is about to be made. */
export const ResponseImageGenerationCallInProgressEvent = object({
  type: literal("response.image_generation_call.in_progress"),
  ...call,
  args: optional(ResponseImageGenerationCallInProgressEventArgs),
});
export interface ResponseImageGenerationCallInProgressEvent
  extends ValueOf<typeof ResponseImageGenerationCallInProgressEvent> {}

/** An image is being made. */
export const ResponseImageGenerationCallGeneratingEvent = object({
  type: literal("response.image_generation_call.generating"),
  ...call,
});
export interface ResponseImageGenerationCallGeneratingEvent
  extends ValueOf<typeof ResponseImageGenerationCallGeneratingEvent> {}

/** An image is complete. */
export const ResponseImageGenerationCallCompletedEvent = object({
  type: literal("response.image_generation_call.completed"),
  ...call,
  function_call_output: optional(string),
});
export interface ResponseImageGenerationCallCompletedEvent
  extends ValueOf<typeof ResponseImageGenerationCallCompletedEvent> {}

/** An image as far as it has come. */
export const ResponseImageGenerationCallPartialImageEvent = object({
  type: literal("response.image_generation_call.partial_image"),
  ...call,
  partial_image_index: integer,
  partial_image_b64: string,
});
export interface ResponseImageGenerationCallPartialImageEvent
  extends ValueOf<typeof ResponseImageGenerationCallPartialImageEvent> {}

/** The call of an MCP tool begins. */
export const ResponseMCPCallInProgressEvent = object({
  type: literal("response.mcp_call.in_progress"),
  ...call,
});
export interface ResponseMCPCallInProgressEvent extends ValueOf<typeof ResponseMCPCallInProgressEvent> {}

/** The call of an MCP tool is complete. */
export const ResponseMCPCallCompletedEvent = object({
  type: literal("response.mcp_call.completed"),
  ...call,
});
export interface ResponseMCPCallCompletedEvent extends ValueOf<typeof ResponseMCPCallCompletedEvent> {}

/** The call of an MCP tool failed. */
export const ResponseMCPCallFailedEvent = object({
  type: literal("response.mcp_call.failed"),
  ...call,
});
export interface ResponseMCPCallFailedEvent extends ValueOf<typeof ResponseMCPCallFailedEvent> {}

/** An MCP server is asked for its tools. */
export const ResponseMCPListToolsInProgressEvent = object({
  type: literal("response.mcp_list_tools.in_progress"),
  ...call,
});
export interface ResponseMCPListToolsInProgressEvent
  extends ValueOf<typeof ResponseMCPListToolsInProgressEvent> {}

/** An MCP server named its tools. */
export const ResponseMCPListToolsCompletedEvent = object({
  type: literal("response.mcp_list_tools.completed"),
  ...call,
});
export interface ResponseMCPListToolsCompletedEvent
  extends ValueOf<typeof ResponseMCPListToolsCompletedEvent> {}

/** An MCP server couldn't name its tools. */
export const ResponseMCPListToolsFailedEvent = object({
  type: literal("response.mcp_list_tools.failed"),
  ...call,
});
export interface ResponseMCPListToolsFailedEvent extends ValueOf<typeof ResponseMCPListToolsFailedEvent> {}

/** The file to read. */
export const ResponseReadFileCallInProgressEventArgs = object({
  file_id: string,
});
export interface ResponseReadFileCallInProgressEventArgs
  extends ValueOf<typeof ResponseReadFileCallInProgressEventArgs> {}

/** A file is about to be read. */
export const ResponseReadFileCallInProgressEvent = object({
  type: literal("response.read_file_call.in_progress"),
  ...call,
  args: optional(ResponseReadFileCallInProgressEventArgs),
});
export interface ResponseReadFileCallInProgressEvent
  extends ValueOf<typeof ResponseReadFileCallInProgressEvent> {}

/** A file is being read. */
export const ResponseReadFileCallReadingEvent = object({
  type: literal("response.read_file_call.reading"),
  ...call,
});
export interface ResponseReadFileCallReadingEvent extends ValueOf<typeof ResponseReadFileCallReadingEvent> {}

/** A file has been read. */
export const ResponseReadFileCallCompletedEvent = object({
  type: literal("response.read_file_call.completed"),
  ...call,
  function_call_output: optional(string),
});
export interface ResponseReadFileCallCompletedEvent
  extends ValueOf<typeof ResponseReadFileCallCompletedEvent> {}

/** Code is about to run. */
export const ResponseCodeInterpreterCallInProgressEvent = object({
  type: literal("response.code_interpreter_call.in_progress"),
  ...call,
});
export interface ResponseCodeInterpreterCallInProgressEvent
  extends ValueOf<typeof ResponseCodeInterpreterCallInProgressEvent> {}

/** Code is running. */
export const ResponseCodeInterpreterCallInterpretingEvent = object({
  type: literal("response.code_interpreter_call.interpreting"),
  ...call,
});
export interface ResponseCodeInterpreterCallInterpretingEvent
  extends ValueOf<typeof ResponseCodeInterpreterCallInterpretingEvent> {}

/** Code has run. */
export const ResponseCodeInterpreterCallCompletedEvent = object({
  type: literal("response.code_interpreter_call.completed"),
  ...call,
});
export interface ResponseCodeInterpreterCallCompletedEvent
  extends ValueOf<typeof ResponseCodeInterpreterCallCompletedEvent> {}

/** A file to put into the container, by its id. */
export const FileIdsToUpload = object({
  file_id: string,
  dest_path: string,
});
export interface FileIdsToUpload extends ValueOf<typeof FileIdsToUpload> {}

/** A file to put into the container, by its name. */
export const FileNamesToUpload = object({
  file_name: string,
  dest_path: string,
});
export interface FileNamesToUpload extends ValueOf<typeof FileNamesToUpload> {}

/** The command to run, and the files to bring in and take out. */
export const ResponseShellCallInProgressEventArgs = object({
  command: optional(string),
  file_ids_to_upload: optional(list(FileIdsToUpload)),
  file_names_to_upload: optional(list(FileNamesToUpload)),
  file_paths_to_download: optional(list(string)),
});
export interface ResponseShellCallInProgressEventArgs
  extends ValueOf<typeof ResponseShellCallInProgressEventArgs> {}

/** A shell command is about to run. */
export const ResponseShellCallInProgressEvent = object({
  type: literal("response.shell_call.in_progress"),
  ...call,
  args: optional(ResponseShellCallInProgressEventArgs),
});
export interface ResponseShellCallInProgressEvent extends ValueOf<typeof ResponseShellCallInProgressEvent> {}

/** A shell command is running. */
export const ResponseShellCallExecutingEvent = object({
  type: literal("response.shell_call.executing"),
  ...call,
});
export interface ResponseShellCallExecutingEvent extends ValueOf<typeof ResponseShellCallExecutingEvent> {}

/** A shell command has run. */
export const ResponseShellCallCompletedEvent = object({
  type: literal("response.shell_call.completed"),
  ...call,
  function_call_output: optional(string),
});
export interface ResponseShellCallCompletedEvent extends ValueOf<typeof ResponseShellCallCompletedEvent> {}
