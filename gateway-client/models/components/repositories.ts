import {
  boolean,
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  nullable,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** What a repository holds. */
export const RepoKind = enumeration({ Repo: "repo", Model: "model", Dataset: "dataset", Image: "image" });
export type RepoKind = ValueOf<typeof RepoKind>;

/** Creates a repository. */
export const CreateRepoRequest = object({
  description: optional(string),
  kind: withDefault(RepoKind, "repo"),
  name: string,
});
export interface CreateRepoRequest extends InputOf<typeof CreateRepoRequest> {}

/** Changes to a repository; what is left out stays as it was. */
export const PatchRepoRequest = object({
  description: optional(string),
  kind: optional(RepoKind),
  name: optional(string),
});
export interface PatchRepoRequest extends InputOf<typeof PatchRepoRequest> {}

/** A repository of the platform, not of GitHub. */
export const Repo = object({
  created_at: dateTime,
  creator: nullable(string),
  description: string,
  id: string,
  kind: nullable(RepoKind),
  name: string,
  org: string,
});
export interface Repo extends ValueOf<typeof Repo> {}

/** One tag of a repository, and what it points to. */
export const RepoTag = object({
  digest: string,
  media_type: string,
  size: nullable(integer),
  tag: string,
  updated_at: dateTime,
});
export interface RepoTag extends ValueOf<typeof RepoTag> {}

/** The tags of one repository. */
export const RepoTagList = object({
  tags: list(RepoTag),
  truncated: boolean,
});
export interface RepoTagList extends ValueOf<typeof RepoTagList> {}

/** Further names of the forms above, one for each model that uses them. */
export { RepoKind as CreateRepoRequestKind };
