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
  type ValueOf,
} from "../../lib/schema.ts";

/** Who can see a store. */
export const MemoryStoreVisibility = enumeration({ Private: "private", Workspace: "workspace" });
export type MemoryStoreVisibility = ValueOf<typeof MemoryStoreVisibility>;

/** Creates a memory store. */
export const CreateMemoryStoreRequest = object({
  name: string,
  description: optional(nullable(string)),
  instructions: optional(nullable(string)),
  visibility: optional(MemoryStoreVisibility),
  metadata: optional(map(string)),
});
export interface CreateMemoryStoreRequest extends InputOf<typeof CreateMemoryStoreRequest> {}

/** A named store of texts that agents remember. */
export const MemoryStore = object({
  id: string,
  object: literal("memory_store"),
  name: string,
  description: nullable(string),
  instructions: nullable(string),
  visibility: MemoryStoreVisibility,
  metadata: optional(map(string)),
  created_at: number,
  updated_at: number,
  deleted_at: nullable(number),
});
export interface MemoryStore extends ValueOf<typeof MemoryStore> {}

/** One page of memory stores. */
export const MemoryStoreList = object({
  object: literal("list"),
  data: list(MemoryStore),
  first_id: nullable(string),
  last_id: nullable(string),
  has_more: boolean,
});
export interface MemoryStoreList extends ValueOf<typeof MemoryStoreList> {}

/** The answer to deleting a memory store. */
export const MemoryStoreDeleted = object({
  id: string,
  object: literal("memory_store.deleted"),
  deleted: boolean,
});
export interface MemoryStoreDeleted extends ValueOf<typeof MemoryStoreDeleted> {}

/** Adds an entry to a store. */
export const CreateMemoryEntryRequest = object({
  path: string,
  content: string,
  metadata: optional(map(string)),
});
export interface CreateMemoryEntryRequest extends InputOf<typeof CreateMemoryEntryRequest> {}

/** One text of a store, kept under a path. */
export const MemoryEntry = object({
  id: string,
  object: literal("memory_entry"),
  memory_store_id: string,
  path: string,
  content: string,
  content_hash: string,
  bytes: integer,
  metadata: optional(map(string)),
  created_at: number,
  updated_at: number,
});
export interface MemoryEntry extends ValueOf<typeof MemoryEntry> {}

/** One page of a store's entries. */
export const MemoryEntryList = object({
  object: literal("list"),
  data: list(MemoryEntry),
  first_id: nullable(string),
  last_id: nullable(string),
  has_more: boolean,
});
export interface MemoryEntryList extends ValueOf<typeof MemoryEntryList> {}

/** Says which state of an entry may be deleted. */
export const DeleteMemoryEntryRequest = object({
  if_match: optional(string),
});
export interface DeleteMemoryEntryRequest extends InputOf<typeof DeleteMemoryEntryRequest> {}

/** The answer to deleting an entry. */
export const MemoryEntryDeleted = object({
  id: string,
  object: literal("memory_entry.deleted"),
  deleted: boolean,
});
export interface MemoryEntryDeleted extends ValueOf<typeof MemoryEntryDeleted> {}

/** Changes to a store; what is left out stays as it was. */
export const UpdateMemoryStoreRequest = object({
  name: optional(string),
  description: optional(nullable(string)),
  instructions: optional(nullable(string)),
  visibility: optional(MemoryStoreVisibility),
  metadata: optional(map(string)),
});
export interface UpdateMemoryStoreRequest extends InputOf<typeof UpdateMemoryStoreRequest> {}

/** New content for an entry; `ifMatch` keeps a change made meanwhile from being lost. */
export const UpdateMemoryEntryRequest = object({
  content: string,
  if_match: optional(string),
  metadata: optional(map(string)),
});
export interface UpdateMemoryEntryRequest extends InputOf<typeof UpdateMemoryEntryRequest> {}
