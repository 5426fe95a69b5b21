import {
  boolean,
  enumeration,
  type InputOf,
  integer,
  list,
  literal,
  map,
  nullable,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";
import { ChunkingStrategy } from "./classification.ts";
import {
  CreateVectorStoreRequestChunkingStrategy,
  FileCounts,
  VectorStoreFileAttributes,
} from "./vector-stores.ts";

/** A piece of a file's text. */
export const FileContentItem = object({
  type: literal("text"),
  text: string,
});
export interface FileContentItem extends ValueOf<typeof FileContentItem> {}

/** A file for a vector store, with its attributes and the way to cut it into pieces. */
export const FileWithMetadata = object({
  file_id: string,
  attributes: optional(map(VectorStoreFileAttributes)),
  chunking_strategy: optional(CreateVectorStoreRequestChunkingStrategy),
});
export interface FileWithMetadata extends InputOf<typeof FileWithMetadata> {}

/** Adds several files to a vector store, all alike or each with its own settings. */
export const CreateVectorStoreFileBatchRequest = object({
  file_ids: optional(list(string)),
  files: optional(list(FileWithMetadata)),
  attributes: optional(map(VectorStoreFileAttributes)),
  chunking_strategy: optional(CreateVectorStoreRequestChunkingStrategy),
});
export interface CreateVectorStoreFileBatchRequest
  extends InputOf<typeof CreateVectorStoreFileBatchRequest> {}

/** Replaces the attributes of a file. */
export const UpdateVectorStoreFileAttributesRequest = object({
  attributes: map(VectorStoreFileAttributes),
});
export interface UpdateVectorStoreFileAttributesRequest
  extends InputOf<typeof UpdateVectorStoreFileAttributesRequest> {}

/** How far a file or a batch has come. */
export const VectorStoreFileStatus = enumeration({
  InProgress: "in_progress",
  Completed: "completed",
  Cancelled: "cancelled",
  Failed: "failed",
});
export type VectorStoreFileStatus = ValueOf<typeof VectorStoreFileStatus>;

/** The kinds of failure of a file. */
export const Code = enumeration({
  ServerError: "server_error",
  UnsupportedFile: "unsupported_file",
  InvalidFile: "invalid_file",
});
export type Code = ValueOf<typeof Code>;

/** Why the processing of a file failed. */
export const VectorStoreFileError = object({
  code: Code,
  message: string,
});
export interface VectorStoreFileError extends ValueOf<typeof VectorStoreFileError> {}

/** A file as a vector store holds it. */
export const VectorStoreFile = object({
  id: string,
  object: literal("vector_store.file"),
  usage_bytes: integer,
  created_at: integer,
  vector_store_id: string,
  filename: optional(string),
  status: VectorStoreFileStatus,
  last_error: nullable(VectorStoreFileError),
  chunking_strategy: optional(ChunkingStrategy),
  attributes: optional(map(VectorStoreFileAttributes)),
});
export interface VectorStoreFile extends ValueOf<typeof VectorStoreFile> {}

/** One page of files, for a whole store or for one batch. */
export const VectorStoreFileList = object({
  object: literal("list"),
  data: list(VectorStoreFile),
  first_id: string,
  last_id: string,
  has_more: boolean,
});
export interface VectorStoreFileList extends ValueOf<typeof VectorStoreFileList> {}

/** Confirms that a file left its vector store. */
export const VectorStoreFileDeletionStatus = object({
  id: string,
  object: literal("vector_store.file.deleted"),
  deleted: boolean,
});
export interface VectorStoreFileDeletionStatus extends ValueOf<typeof VectorStoreFileDeletionStatus> {}

/** A batch of files being added to a store. */
export const VectorStoreFileBatch = object({
  id: string,
  object: literal("vector_store.file_batch"),
  created_at: integer,
  vector_store_id: string,
  status: VectorStoreFileStatus,
  file_counts: FileCounts,
});
export interface VectorStoreFileBatch extends ValueOf<typeof VectorStoreFileBatch> {}

/** The parsed content of a file in a store. */
export const VectorStoreFileContent = object({
  file_id: string,
  filename: string,
  attributes: optional(map(VectorStoreFileAttributes)),
  content: list(FileContentItem),
});
export interface VectorStoreFileContent extends ValueOf<typeof VectorStoreFileContent> {}

/** Further names of the forms above, one for each model that uses them. */
export {
  FileContentItem as VectorSearchResultContent,
  FileWithMetadata as CreateVectorStoreFileRequest,
  VectorStoreFileStatus as VectorStoreFileBatchStatus,
};
