import { llmSkillsContent } from "../funcs/llmSkillsContent.ts";
import { llmSkillsCreate } from "../funcs/llmSkillsCreate.ts";
import { llmSkillsCreateVersion } from "../funcs/llmSkillsCreateVersion.ts";
import { llmSkillsDelete } from "../funcs/llmSkillsDelete.ts";
import { llmSkillsDeleteVersion } from "../funcs/llmSkillsDeleteVersion.ts";
import { llmSkillsGet } from "../funcs/llmSkillsGet.ts";
import { llmSkillsGetVersion } from "../funcs/llmSkillsGetVersion.ts";
import { llmSkillsList } from "../funcs/llmSkillsList.ts";
import { llmSkillsListPreconfigured } from "../funcs/llmSkillsListPreconfigured.ts";
import { llmSkillsListVersions } from "../funcs/llmSkillsListVersions.ts";
import { llmSkillsUpdate } from "../funcs/llmSkillsUpdate.ts";
import { llmSkillsVersionContent } from "../funcs/llmSkillsVersionContent.ts";
import { group } from "../lib/group.ts";

/** Skills: instructions and files for an agent. */
export class Skills extends group({
  create: llmSkillsCreate,
  list: llmSkillsList,
  get: llmSkillsGet,
  update: llmSkillsUpdate,
  delete: llmSkillsDelete,
  content: llmSkillsContent,
  createVersion: llmSkillsCreateVersion,
  listVersions: llmSkillsListVersions,
  getVersion: llmSkillsGetVersion,
  deleteVersion: llmSkillsDeleteVersion,
  versionContent: llmSkillsVersionContent,
  listPreconfigured: llmSkillsListPreconfigured,
}) {}
