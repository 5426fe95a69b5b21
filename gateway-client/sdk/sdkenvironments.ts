import { flagsEnvironmentsCreate } from "../funcs/flagsEnvironmentsCreate.ts";
import { flagsEnvironmentsDelete } from "../funcs/flagsEnvironmentsDelete.ts";
import { flagsEnvironmentsEvaluate } from "../funcs/flagsEnvironmentsEvaluate.ts";
import { flagsEnvironmentsEvaluateWithTraits } from "../funcs/flagsEnvironmentsEvaluateWithTraits.ts";
import { flagsEnvironmentsGenerateEvaluationKey } from "../funcs/flagsEnvironmentsGenerateEvaluationKey.ts";
import { flagsEnvironmentsList } from "../funcs/flagsEnvironmentsList.ts";
import { flagsEnvironmentsRevokeEvaluationKey } from "../funcs/flagsEnvironmentsRevokeEvaluationKey.ts";
import { flagsEnvironmentsUpdate } from "../funcs/flagsEnvironmentsUpdate.ts";
import { group } from "../lib/group.ts";

/** Where flags have a state, such as test and production. */
export class SDKEnvironments extends group({
  evaluate: flagsEnvironmentsEvaluate,
  list: flagsEnvironmentsList,
  create: flagsEnvironmentsCreate,
  delete: flagsEnvironmentsDelete,
  update: flagsEnvironmentsUpdate,
  evaluateWithTraits: flagsEnvironmentsEvaluateWithTraits,
  revokeEvaluationKey: flagsEnvironmentsRevokeEvaluationKey,
  generateEvaluationKey: flagsEnvironmentsGenerateEvaluationKey,
}) {}
