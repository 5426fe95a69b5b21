import { authTeamsAddMember } from "../funcs/authTeamsAddMember.ts";
import { authTeamsCreate } from "../funcs/authTeamsCreate.ts";
import { authTeamsDelete } from "../funcs/authTeamsDelete.ts";
import { authTeamsGet } from "../funcs/authTeamsGet.ts";
import { authTeamsList } from "../funcs/authTeamsList.ts";
import { authTeamsListMembers } from "../funcs/authTeamsListMembers.ts";
import { authTeamsRemoveMember } from "../funcs/authTeamsRemoveMember.ts";
import { authTeamsUpdate } from "../funcs/authTeamsUpdate.ts";
import { group } from "../lib/group.ts";

/** Teams and their members. */
export class Teams extends group({
  create: authTeamsCreate,
  list: authTeamsList,
  get: authTeamsGet,
  update: authTeamsUpdate,
  delete: authTeamsDelete,
  addMember: authTeamsAddMember,
  listMembers: authTeamsListMembers,
  removeMember: authTeamsRemoveMember,
}) {}
