import { llmMemoryStoresCreate } from "../funcs/llmMemoryStoresCreate.ts";
import { llmMemoryStoresCreateEntry } from "../funcs/llmMemoryStoresCreateEntry.ts";
import { llmMemoryStoresDelete } from "../funcs/llmMemoryStoresDelete.ts";
import { llmMemoryStoresDeleteEntry } from "../funcs/llmMemoryStoresDeleteEntry.ts";
import { llmMemoryStoresGet } from "../funcs/llmMemoryStoresGet.ts";
import { llmMemoryStoresGetEntry } from "../funcs/llmMemoryStoresGetEntry.ts";
import { llmMemoryStoresList } from "../funcs/llmMemoryStoresList.ts";
import { llmMemoryStoresListEntries } from "../funcs/llmMemoryStoresListEntries.ts";
import { llmMemoryStoresUpdate } from "../funcs/llmMemoryStoresUpdate.ts";
import { llmMemoryStoresUpdateEntry } from "../funcs/llmMemoryStoresUpdateEntry.ts";
import { group } from "../lib/group.ts";

/** What agents remember between sessions. */
export class MemoryStores extends group({
  create: llmMemoryStoresCreate,
  list: llmMemoryStoresList,
  get: llmMemoryStoresGet,
  update: llmMemoryStoresUpdate,
  delete: llmMemoryStoresDelete,
  createEntry: llmMemoryStoresCreateEntry,
  listEntries: llmMemoryStoresListEntries,
  getEntry: llmMemoryStoresGetEntry,
  updateEntry: llmMemoryStoresUpdateEntry,
  deleteEntry: llmMemoryStoresDeleteEntry,
}) {}
