import { messageError } from "./typed-error.ts";

/** Status 400 of `authTeamsAddMember`. */
export class AddTeamMemberResponseBody extends messageError("AddTeamMemberResponseBody") {}
/** Status 401 of `authTeamsAddMember`. */
export class AddTeamMemberAuthTeamsResponseBody extends messageError("AddTeamMemberAuthTeamsResponseBody") {}
/** Status 403 of `authTeamsAddMember`. */
export class AddTeamMemberAuthTeamsResponseResponseBody extends messageError(
  "AddTeamMemberAuthTeamsResponseResponseBody",
) {}
/** Status 404 of `authTeamsAddMember`. */
export class AddTeamMemberAuthTeamsResponse404ResponseBody extends messageError(
  "AddTeamMemberAuthTeamsResponse404ResponseBody",
) {}
/** Status 409 of `authTeamsAddMember`. */
export class AddTeamMemberAuthTeamsResponse409ResponseBody extends messageError(
  "AddTeamMemberAuthTeamsResponse409ResponseBody",
) {}
/** Status 410 of `authTeamsAddMember`. */
export class AddTeamMemberAuthTeamsResponse410ResponseBody extends messageError(
  "AddTeamMemberAuthTeamsResponse410ResponseBody",
) {}
/** Status 429 of `authTeamsAddMember`. */
export class AddTeamMemberAuthTeamsResponse429ResponseBody extends messageError(
  "AddTeamMemberAuthTeamsResponse429ResponseBody",
) {}

/** Status 400 of `authTeamsCreate`. */
export class CreateTeamResponseBody extends messageError("CreateTeamResponseBody") {}
/** Status 401 of `authTeamsCreate`. */
export class CreateTeamAuthTeamsResponseBody extends messageError("CreateTeamAuthTeamsResponseBody") {}
/** Status 403 of `authTeamsCreate`. */
export class CreateTeamAuthTeamsResponseResponseBody extends messageError(
  "CreateTeamAuthTeamsResponseResponseBody",
) {}
/** Status 404 of `authTeamsCreate`. */
export class CreateTeamAuthTeamsResponse404ResponseBody extends messageError(
  "CreateTeamAuthTeamsResponse404ResponseBody",
) {}
/** Status 409 of `authTeamsCreate`. */
export class CreateTeamAuthTeamsResponse409ResponseBody extends messageError(
  "CreateTeamAuthTeamsResponse409ResponseBody",
) {}
/** Status 410 of `authTeamsCreate`. */
export class CreateTeamAuthTeamsResponse410ResponseBody extends messageError(
  "CreateTeamAuthTeamsResponse410ResponseBody",
) {}
/** Status 429 of `authTeamsCreate`. */
export class CreateTeamAuthTeamsResponse429ResponseBody extends messageError(
  "CreateTeamAuthTeamsResponse429ResponseBody",
) {}

/** Status 400 of `authTeamsDelete`. */
export class DeleteTeamResponseBody extends messageError("DeleteTeamResponseBody") {}
/** Status 401 of `authTeamsDelete`. */
export class DeleteTeamAuthTeamsResponseBody extends messageError("DeleteTeamAuthTeamsResponseBody") {}
/** Status 403 of `authTeamsDelete`. */
export class DeleteTeamAuthTeamsResponseResponseBody extends messageError(
  "DeleteTeamAuthTeamsResponseResponseBody",
) {}
/** Status 404 of `authTeamsDelete`. */
export class DeleteTeamAuthTeamsResponse404ResponseBody extends messageError(
  "DeleteTeamAuthTeamsResponse404ResponseBody",
) {}
/** Status 409 of `authTeamsDelete`. */
export class DeleteTeamAuthTeamsResponse409ResponseBody extends messageError(
  "DeleteTeamAuthTeamsResponse409ResponseBody",
) {}
/** Status 410 of `authTeamsDelete`. */
export class DeleteTeamAuthTeamsResponse410ResponseBody extends messageError(
  "DeleteTeamAuthTeamsResponse410ResponseBody",
) {}
/** Status 429 of `authTeamsDelete`. */
export class DeleteTeamAuthTeamsResponse429ResponseBody extends messageError(
  "DeleteTeamAuthTeamsResponse429ResponseBody",
) {}

/** Status 400 of `authTeamsGet`. */
export class GetTeamResponseBody extends messageError("GetTeamResponseBody") {}
/** Status 401 of `authTeamsGet`. */
export class GetTeamAuthTeamsResponseBody extends messageError("GetTeamAuthTeamsResponseBody") {}
/** Status 403 of `authTeamsGet`. */
export class GetTeamAuthTeamsResponseResponseBody extends messageError(
  "GetTeamAuthTeamsResponseResponseBody",
) {}
/** Status 404 of `authTeamsGet`. */
export class GetTeamAuthTeamsResponse404ResponseBody extends messageError(
  "GetTeamAuthTeamsResponse404ResponseBody",
) {}
/** Status 409 of `authTeamsGet`. */
export class GetTeamAuthTeamsResponse409ResponseBody extends messageError(
  "GetTeamAuthTeamsResponse409ResponseBody",
) {}
/** Status 410 of `authTeamsGet`. */
export class GetTeamAuthTeamsResponse410ResponseBody extends messageError(
  "GetTeamAuthTeamsResponse410ResponseBody",
) {}
/** Status 429 of `authTeamsGet`. */
export class GetTeamAuthTeamsResponse429ResponseBody extends messageError(
  "GetTeamAuthTeamsResponse429ResponseBody",
) {}

/** Status 400 of `authTeamsListMembers`. */
export class ListTeamMembersResponseBody extends messageError("ListTeamMembersResponseBody") {}
/** Status 401 of `authTeamsListMembers`. */
export class ListTeamMembersAuthTeamsResponseBody extends messageError(
  "ListTeamMembersAuthTeamsResponseBody",
) {}
/** Status 403 of `authTeamsListMembers`. */
export class ListTeamMembersAuthTeamsResponseResponseBody extends messageError(
  "ListTeamMembersAuthTeamsResponseResponseBody",
) {}
/** Status 404 of `authTeamsListMembers`. */
export class ListTeamMembersAuthTeamsResponse404ResponseBody extends messageError(
  "ListTeamMembersAuthTeamsResponse404ResponseBody",
) {}
/** Status 409 of `authTeamsListMembers`. */
export class ListTeamMembersAuthTeamsResponse409ResponseBody extends messageError(
  "ListTeamMembersAuthTeamsResponse409ResponseBody",
) {}
/** Status 410 of `authTeamsListMembers`. */
export class ListTeamMembersAuthTeamsResponse410ResponseBody extends messageError(
  "ListTeamMembersAuthTeamsResponse410ResponseBody",
) {}
/** Status 429 of `authTeamsListMembers`. */
export class ListTeamMembersAuthTeamsResponse429ResponseBody extends messageError(
  "ListTeamMembersAuthTeamsResponse429ResponseBody",
) {}

/** Status 400 of `authTeamsList`. */
export class ListTeamsResponseBody extends messageError("ListTeamsResponseBody") {}
/** Status 401 of `authTeamsList`. */
export class ListTeamsAuthTeamsResponseBody extends messageError("ListTeamsAuthTeamsResponseBody") {}
/** Status 403 of `authTeamsList`. */
export class ListTeamsAuthTeamsResponseResponseBody extends messageError(
  "ListTeamsAuthTeamsResponseResponseBody",
) {}
/** Status 404 of `authTeamsList`. */
export class ListTeamsAuthTeamsResponse404ResponseBody extends messageError(
  "ListTeamsAuthTeamsResponse404ResponseBody",
) {}
/** Status 409 of `authTeamsList`. */
export class ListTeamsAuthTeamsResponse409ResponseBody extends messageError(
  "ListTeamsAuthTeamsResponse409ResponseBody",
) {}
/** Status 410 of `authTeamsList`. */
export class ListTeamsAuthTeamsResponse410ResponseBody extends messageError(
  "ListTeamsAuthTeamsResponse410ResponseBody",
) {}
/** Status 429 of `authTeamsList`. */
export class ListTeamsAuthTeamsResponse429ResponseBody extends messageError(
  "ListTeamsAuthTeamsResponse429ResponseBody",
) {}

/** Status 400 of `authTeamsRemoveMember`. */
export class RemoveTeamMemberResponseBody extends messageError("RemoveTeamMemberResponseBody") {}
/** Status 401 of `authTeamsRemoveMember`. */
export class RemoveTeamMemberAuthTeamsResponseBody extends messageError(
  "RemoveTeamMemberAuthTeamsResponseBody",
) {}
/** Status 403 of `authTeamsRemoveMember`. */
export class RemoveTeamMemberAuthTeamsResponseResponseBody extends messageError(
  "RemoveTeamMemberAuthTeamsResponseResponseBody",
) {}
/** Status 404 of `authTeamsRemoveMember`. */
export class RemoveTeamMemberAuthTeamsResponse404ResponseBody extends messageError(
  "RemoveTeamMemberAuthTeamsResponse404ResponseBody",
) {}
/** Status 409 of `authTeamsRemoveMember`. */
export class RemoveTeamMemberAuthTeamsResponse409ResponseBody extends messageError(
  "RemoveTeamMemberAuthTeamsResponse409ResponseBody",
) {}
/** Status 410 of `authTeamsRemoveMember`. */
export class RemoveTeamMemberAuthTeamsResponse410ResponseBody extends messageError(
  "RemoveTeamMemberAuthTeamsResponse410ResponseBody",
) {}
/** Status 429 of `authTeamsRemoveMember`. */
export class RemoveTeamMemberAuthTeamsResponse429ResponseBody extends messageError(
  "RemoveTeamMemberAuthTeamsResponse429ResponseBody",
) {}

/** Status 400 of `authTeamsUpdate`. */
export class UpdateTeamResponseBody extends messageError("UpdateTeamResponseBody") {}
/** Status 401 of `authTeamsUpdate`. */
export class UpdateTeamAuthTeamsResponseBody extends messageError("UpdateTeamAuthTeamsResponseBody") {}
/** Status 403 of `authTeamsUpdate`. */
export class UpdateTeamAuthTeamsResponseResponseBody extends messageError(
  "UpdateTeamAuthTeamsResponseResponseBody",
) {}
/** Status 404 of `authTeamsUpdate`. */
export class UpdateTeamAuthTeamsResponse404ResponseBody extends messageError(
  "UpdateTeamAuthTeamsResponse404ResponseBody",
) {}
/** Status 409 of `authTeamsUpdate`. */
export class UpdateTeamAuthTeamsResponse409ResponseBody extends messageError(
  "UpdateTeamAuthTeamsResponse409ResponseBody",
) {}
/** Status 410 of `authTeamsUpdate`. */
export class UpdateTeamAuthTeamsResponse410ResponseBody extends messageError(
  "UpdateTeamAuthTeamsResponse410ResponseBody",
) {}
/** Status 429 of `authTeamsUpdate`. */
export class UpdateTeamAuthTeamsResponse429ResponseBody extends messageError(
  "UpdateTeamAuthTeamsResponse429ResponseBody",
) {}
