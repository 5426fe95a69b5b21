import { budgetsApiKeyEvents } from "../funcs/budgetsApiKeyEvents.ts";
import { budgetsDeleteApiKey } from "../funcs/budgetsDeleteApiKey.ts";
import { budgetsDeleteExternalUser } from "../funcs/budgetsDeleteExternalUser.ts";
import { budgetsDeleteExternalUserDefault } from "../funcs/budgetsDeleteExternalUserDefault.ts";
import { budgetsDeleteOrg } from "../funcs/budgetsDeleteOrg.ts";
import { budgetsDeleteTeam } from "../funcs/budgetsDeleteTeam.ts";
import { budgetsDeleteTeamDefault } from "../funcs/budgetsDeleteTeamDefault.ts";
import { budgetsDeleteUser } from "../funcs/budgetsDeleteUser.ts";
import { budgetsDeleteUserDefault } from "../funcs/budgetsDeleteUserDefault.ts";
import { budgetsExternalUserDefaultEvents } from "../funcs/budgetsExternalUserDefaultEvents.ts";
import { budgetsExternalUserEvents } from "../funcs/budgetsExternalUserEvents.ts";
import { budgetsGetApiKey } from "../funcs/budgetsGetApiKey.ts";
import { budgetsGetCurrency } from "../funcs/budgetsGetCurrency.ts";
import { budgetsGetExternalUser } from "../funcs/budgetsGetExternalUser.ts";
import { budgetsGetExternalUserDefault } from "../funcs/budgetsGetExternalUserDefault.ts";
import { budgetsGetOrg } from "../funcs/budgetsGetOrg.ts";
import { budgetsGetTeam } from "../funcs/budgetsGetTeam.ts";
import { budgetsGetTeamDefault } from "../funcs/budgetsGetTeamDefault.ts";
import { budgetsGetUser } from "../funcs/budgetsGetUser.ts";
import { budgetsGetUserDefault } from "../funcs/budgetsGetUserDefault.ts";
import { budgetsList } from "../funcs/budgetsList.ts";
import { budgetsOrgEvents } from "../funcs/budgetsOrgEvents.ts";
import { budgetsSetApiKey } from "../funcs/budgetsSetApiKey.ts";
import { budgetsSetCurrency } from "../funcs/budgetsSetCurrency.ts";
import { budgetsSetExternalUser } from "../funcs/budgetsSetExternalUser.ts";
import { budgetsSetExternalUserDefault } from "../funcs/budgetsSetExternalUserDefault.ts";
import { budgetsSetOrg } from "../funcs/budgetsSetOrg.ts";
import { budgetsSetTeam } from "../funcs/budgetsSetTeam.ts";
import { budgetsSetTeamDefault } from "../funcs/budgetsSetTeamDefault.ts";
import { budgetsSetUser } from "../funcs/budgetsSetUser.ts";
import { budgetsSetUserDefault } from "../funcs/budgetsSetUserDefault.ts";
import { budgetsTeamDefaultEvents } from "../funcs/budgetsTeamDefaultEvents.ts";
import { budgetsTeamEvents } from "../funcs/budgetsTeamEvents.ts";
import { budgetsUserDefaultEvents } from "../funcs/budgetsUserDefaultEvents.ts";
import { budgetsUserEvents } from "../funcs/budgetsUserEvents.ts";
import { group } from "../lib/group.ts";

/** Limits on what may be spent. */
export class Budgets extends group({
  list: budgetsList,
  getOrg: budgetsGetOrg,
  setOrg: budgetsSetOrg,
  deleteOrg: budgetsDeleteOrg,
  orgEvents: budgetsOrgEvents,
  getApiKey: budgetsGetApiKey,
  setApiKey: budgetsSetApiKey,
  deleteApiKey: budgetsDeleteApiKey,
  apiKeyEvents: budgetsApiKeyEvents,
  getUser: budgetsGetUser,
  setUser: budgetsSetUser,
  deleteUser: budgetsDeleteUser,
  userEvents: budgetsUserEvents,
  getTeam: budgetsGetTeam,
  setTeam: budgetsSetTeam,
  deleteTeam: budgetsDeleteTeam,
  teamEvents: budgetsTeamEvents,
  getExternalUser: budgetsGetExternalUser,
  setExternalUser: budgetsSetExternalUser,
  deleteExternalUser: budgetsDeleteExternalUser,
  externalUserEvents: budgetsExternalUserEvents,
  getUserDefault: budgetsGetUserDefault,
  setUserDefault: budgetsSetUserDefault,
  deleteUserDefault: budgetsDeleteUserDefault,
  userDefaultEvents: budgetsUserDefaultEvents,
  getTeamDefault: budgetsGetTeamDefault,
  setTeamDefault: budgetsSetTeamDefault,
  deleteTeamDefault: budgetsDeleteTeamDefault,
  teamDefaultEvents: budgetsTeamDefaultEvents,
  getExternalUserDefault: budgetsGetExternalUserDefault,
  setExternalUserDefault: budgetsSetExternalUserDefault,
  deleteExternalUserDefault: budgetsDeleteExternalUserDefault,
  externalUserDefaultEvents: budgetsExternalUserDefaultEvents,
  getCurrency: budgetsGetCurrency,
  setCurrency: budgetsSetCurrency,
}) {}
