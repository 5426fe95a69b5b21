import {
  boolean,
  dateTime,
  type InputOf,
  integer,
  json,
  list,
  literal,
  map,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";

const prompt = {
  id: string,
  object: literal("prompt"),
  name: string,
  description: optional(string),
  active_version: integer,
  latest_version: integer,
  metadata: map(json),
  created_at: dateTime,
  updated_at: dateTime,
};

/** Creates a prompt with its first version. */
export const CreatePromptRequest = object({
  name: string,
  description: optional(string),
  template: string,
  metadata: optional(map(json)),
});
export interface CreatePromptRequest extends InputOf<typeof CreatePromptRequest> {}

/** One version of a prompt. */
export const CreateVersionResponse = object({
  id: string,
  prompt_id: string,
  version: integer,
  object: literal("prompt.version"),
  template: string,
  created_at: dateTime,
});
export interface CreateVersionResponse extends ValueOf<typeof CreateVersionResponse> {}

/** A prompt without its template. */
export const UpdatePromptResponse = object(prompt);
export interface UpdatePromptResponse extends ValueOf<typeof UpdatePromptResponse> {}

/** A new prompt with its first version. */
export const CreatePromptResponse = object({
  ...prompt,
  version: CreateVersionResponse,
});
export interface CreatePromptResponse extends ValueOf<typeof CreatePromptResponse> {}

/** A prompt with its template, filled in if variables were given. */
export const GetPromptResponse = object({
  ...prompt,
  active_template: string,
  rendered_template: optional(string),
});
export interface GetPromptResponse extends ValueOf<typeof GetPromptResponse> {}

/** A page of prompts. */
export const ListPromptsResponse = object({
  object: literal("list"),
  data: list(UpdatePromptResponse),
  has_more: boolean,
  first_id: optional(string),
  last_id: optional(string),
});
export interface ListPromptsResponse extends ValueOf<typeof ListPromptsResponse> {}

/** The versions of a prompt. */
export const ListVersionsResponse = object({
  object: literal("list"),
  data: list(CreateVersionResponse),
});
export interface ListVersionsResponse extends ValueOf<typeof ListVersionsResponse> {}

/** The answer to deleting a prompt. */
export const DeletePromptResponse = object({
  id: string,
  object: literal("prompt.deleted"),
  deleted: literal(true),
});
export interface DeletePromptResponse extends ValueOf<typeof DeletePromptResponse> {}

/** The version that comes with a new prompt. */
export { CreateVersionResponse as Version };
