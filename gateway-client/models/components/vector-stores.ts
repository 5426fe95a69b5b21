import {
  boolean,
  enumeration,
  type InputOf,
  integer,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  union,
  type ValueOf,
} from "../../lib/schema.ts";
import { AutoChunkingStrategy, StaticChunkingStrategy } from "./classification.ts";

/** The value of an attribute. */
export const VectorStoreFileAttributes = union(string, boolean, number);
export type VectorStoreFileAttributes = ValueOf<typeof VectorStoreFileAttributes>;

/** How many files of a vector store or a batch are in which state. */
export const FileCounts = object({
  in_progress: integer,
  completed: integer,
  failed: integer,
  cancelled: integer,
  total: integer,
});
export interface FileCounts extends ValueOf<typeof FileCounts> {}

/** After how many days without use a vector store goes. */
export const ExpiresAfter = object({
  anchor: literal("last_active_at"),
  days: integer,
});
export interface ExpiresAfter extends ValueOf<typeof ExpiresAfter> {}

/** How a new vector store is searched. */
export const RetrievalMode = enumeration({ Vector: "vector", Graph: "graph" });
export type RetrievalMode = ValueOf<typeof RetrievalMode>;

/** How files are cut into pieces. */
export const CreateVectorStoreRequestChunkingStrategy = union(AutoChunkingStrategy, StaticChunkingStrategy);
export type CreateVectorStoreRequestChunkingStrategy = InputOf<
  typeof CreateVectorStoreRequestChunkingStrategy
>;

/** Creates a vector store, with its first files if there are any. */
export const CreateVectorStoreRequest = object({
  name: optional(string),
  description: optional(string),
  file_ids: optional(list(string)),
  expires_after: optional(ExpiresAfter),
  chunking_strategy: optional(CreateVectorStoreRequestChunkingStrategy),
  metadata: optional(map(string)),
  embedding_model: optional(string),
  embedding_dimensions: optional(integer),
  retrieval_mode: optional(RetrievalMode),
  extraction_model: optional(string),
  max_hops: optional(integer),
});
export interface CreateVectorStoreRequest extends InputOf<typeof CreateVectorStoreRequest> {}

/** Changes to a vector store; what is left out stays as it was. */
export const ModifyVectorStoreRequest = object({
  name: optional(nullable(string)),
  expires_after: optional(nullable(ExpiresAfter)),
  metadata: optional(map(string)),
});
export interface ModifyVectorStoreRequest extends InputOf<typeof ModifyVectorStoreRequest> {}

/** How a vector store is searched. */
export const VectorStoreRetrievalMode = enumeration({ Vector: "vector", Hybrid: "hybrid", Graph: "graph" });
export type VectorStoreRetrievalMode = ValueOf<typeof VectorStoreRetrievalMode>;

/** Whether a vector store is ready for use. */
export const VectorStoreStatus = enumeration({
  Expired: "expired",
  InProgress: "in_progress",
  Completed: "completed",
});
export type VectorStoreStatus = ValueOf<typeof VectorStoreStatus>;

/** A collection of files that can be searched by meaning. */
export const VectorStore = object({
  id: string,
  object: literal("vector_store"),
  created_at: integer,
  name: nullable(string),
  usage_bytes: integer,
  embedding_model: nullable(string),
  embedding_dimensions: nullable(integer),
  retrieval_mode: VectorStoreRetrievalMode,
  extraction_model: optional(nullable(string)),
  max_hops: optional(nullable(integer)),
  file_counts: FileCounts,
  status: VectorStoreStatus,
  expires_after: optional(ExpiresAfter),
  expires_at: optional(nullable(integer)),
  last_active_at: nullable(integer),
  metadata: map(VectorStoreFileAttributes),
  description: optional(nullable(string)),
  last_used_at: nullable(integer),
});
export interface VectorStore extends ValueOf<typeof VectorStore> {}

/** One page of vector stores. */
export const VectorStoreList = object({
  object: literal("list"),
  data: list(VectorStore),
  first_id: string,
  last_id: string,
  has_more: boolean,
});
export interface VectorStoreList extends ValueOf<typeof VectorStoreList> {}

/** Confirms that a vector store was deleted. */
export const VectorStoreDeletionStatus = object({
  id: string,
  object: literal("vector_store.deleted"),
  deleted: boolean,
});
export interface VectorStoreDeletionStatus extends ValueOf<typeof VectorStoreDeletionStatus> {}

/** Further names of the forms above, one for each model that uses them. */
export {
  CreateVectorStoreRequestChunkingStrategy as FileWithMetadataChunkingStrategy,
  CreateVectorStoreRequestChunkingStrategy as CreateVectorStoreFileRequestChunkingStrategy,
  CreateVectorStoreRequestChunkingStrategy as CreateVectorStoreFileBatchRequestChunkingStrategy,
  ExpiresAfter as ModifyVectorStoreRequestExpiresAfter,
  ExpiresAfter as VectorStoreExpiresAfter,
  VectorStoreFileAttributes as VectorStoreMetadata,
  VectorStoreFileAttributes as VectorSearchResultAttributes,
  VectorStoreFileAttributes as VectorStoreFileContentAttributes,
  VectorStoreFileAttributes as UpdateVectorStoreFileAttributesRequestAttributes,
  VectorStoreFileAttributes as FileWithMetadataAttributes,
  VectorStoreFileAttributes as CreateVectorStoreFileRequestAttributes,
  VectorStoreFileAttributes as CreateVectorStoreFileBatchRequestAttributes,
};
