import { llmVectorStoresCancelFileBatch } from "../funcs/llmVectorStoresCancelFileBatch.ts";
import { llmVectorStoresCreate } from "../funcs/llmVectorStoresCreate.ts";
import { llmVectorStoresCreateFile } from "../funcs/llmVectorStoresCreateFile.ts";
import { llmVectorStoresCreateFileBatch } from "../funcs/llmVectorStoresCreateFileBatch.ts";
import { llmVectorStoresDelete } from "../funcs/llmVectorStoresDelete.ts";
import { llmVectorStoresDeleteFile } from "../funcs/llmVectorStoresDeleteFile.ts";
import { llmVectorStoresGet } from "../funcs/llmVectorStoresGet.ts";
import { llmVectorStoresGetFile } from "../funcs/llmVectorStoresGetFile.ts";
import { llmVectorStoresGetFileBatch } from "../funcs/llmVectorStoresGetFileBatch.ts";
import { llmVectorStoresGetFileContent } from "../funcs/llmVectorStoresGetFileContent.ts";
import { llmVectorStoresList } from "../funcs/llmVectorStoresList.ts";
import { llmVectorStoresListFiles } from "../funcs/llmVectorStoresListFiles.ts";
import { llmVectorStoresListFilesInBatch } from "../funcs/llmVectorStoresListFilesInBatch.ts";
import { llmVectorStoresSearch } from "../funcs/llmVectorStoresSearch.ts";
import { llmVectorStoresUpdate } from "../funcs/llmVectorStoresUpdate.ts";
import { llmVectorStoresUpdateFile } from "../funcs/llmVectorStoresUpdateFile.ts";
import { group } from "../lib/group.ts";

/** Files that can be searched by meaning. */
export class VectorStores extends group({
  create: llmVectorStoresCreate,
  list: llmVectorStoresList,
  get: llmVectorStoresGet,
  update: llmVectorStoresUpdate,
  delete: llmVectorStoresDelete,
  search: llmVectorStoresSearch,
  createFile: llmVectorStoresCreateFile,
  listFiles: llmVectorStoresListFiles,
  getFile: llmVectorStoresGetFile,
  updateFile: llmVectorStoresUpdateFile,
  deleteFile: llmVectorStoresDeleteFile,
  getFileContent: llmVectorStoresGetFileContent,
  createFileBatch: llmVectorStoresCreateFileBatch,
  getFileBatch: llmVectorStoresGetFileBatch,
  cancelFileBatch: llmVectorStoresCancelFileBatch,
  listFilesInBatch: llmVectorStoresListFilesInBatch,
}) {}
