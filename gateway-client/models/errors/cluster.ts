/*
 * Declares the error classes for the refusals of the `authCluster…` operations, one class for each
 * pair of operation and status. Each class gets its behaviour from a base that `messageError` or
 * `typedError` builds while the module loads, so the bodies stay empty. `messageError` needs just
 * the name, while `typedError` also takes the fields of the body, used for the two 400 answers
 * that carry more than a message. Within an operation the plain `ResponseBody` suffix is 400,
 * `AuthClusterResponseBody` 401 and `AuthClusterResponseResponseBody` 403; from 404 on, the status
 * stands in the name. The string passed repeats the class name, so a rename has to change both.
 */
import { list, object, optional, string, type ValueOf } from "../../lib/schema.ts";
import { messageError, typedError } from "./typed-error.ts";

/** Status 400 of `authClusterAcceptInvite`. */
export class AcceptClusterInviteResponseBody extends typedError("AcceptClusterInviteResponseBody", {
  message: string,
  code: optional(string),
}) {}
/** Status 401 of `authClusterAcceptInvite`. */
export class AcceptClusterInviteAuthClusterResponseBody extends messageError(
  "AcceptClusterInviteAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterAcceptInvite`. */
export class AcceptClusterInviteAuthClusterResponseResponseBody extends messageError(
  "AcceptClusterInviteAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterAcceptInvite`. */
export class AcceptClusterInviteAuthClusterResponse404ResponseBody extends messageError(
  "AcceptClusterInviteAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterAcceptInvite`. */
export class AcceptClusterInviteAuthClusterResponse409ResponseBody extends messageError(
  "AcceptClusterInviteAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterAcceptInvite`. */
export class AcceptClusterInviteAuthClusterResponse410ResponseBody extends messageError(
  "AcceptClusterInviteAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterAcceptInvite`. */
export class AcceptClusterInviteAuthClusterResponse429ResponseBody extends messageError(
  "AcceptClusterInviteAuthClusterResponse429ResponseBody",
) {}
/** Status 503 of `authClusterAcceptInvite`. */
export class AcceptClusterInviteAuthClusterResponse503ResponseBody extends messageError(
  "AcceptClusterInviteAuthClusterResponse503ResponseBody",
) {}

/** Status 400 of `authClusterCreateInvite`. */
export class CreateClusterInviteResponseBody extends messageError("CreateClusterInviteResponseBody") {}
/** Status 401 of `authClusterCreateInvite`. */
export class CreateClusterInviteAuthClusterResponseBody extends messageError(
  "CreateClusterInviteAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterCreateInvite`. */
export class CreateClusterInviteAuthClusterResponseResponseBody extends messageError(
  "CreateClusterInviteAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterCreateInvite`. */
export class CreateClusterInviteAuthClusterResponse404ResponseBody extends messageError(
  "CreateClusterInviteAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterCreateInvite`. */
export class CreateClusterInviteAuthClusterResponse409ResponseBody extends messageError(
  "CreateClusterInviteAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterCreateInvite`. */
export class CreateClusterInviteAuthClusterResponse410ResponseBody extends messageError(
  "CreateClusterInviteAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterCreateInvite`. */
export class CreateClusterInviteAuthClusterResponse429ResponseBody extends messageError(
  "CreateClusterInviteAuthClusterResponse429ResponseBody",
) {}

/** Status 400 of `authClusterDeleteOrg`. */
export class DeleteClusterOrgResponseBody extends messageError("DeleteClusterOrgResponseBody") {}
/** Status 401 of `authClusterDeleteOrg`. */
export class DeleteClusterOrgAuthClusterResponseBody extends messageError(
  "DeleteClusterOrgAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterDeleteOrg`. */
export class DeleteClusterOrgAuthClusterResponseResponseBody extends messageError(
  "DeleteClusterOrgAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterDeleteOrg`. */
export class DeleteClusterOrgAuthClusterResponse404ResponseBody extends messageError(
  "DeleteClusterOrgAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterDeleteOrg`. */
export class DeleteClusterOrgAuthClusterResponse409ResponseBody extends messageError(
  "DeleteClusterOrgAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterDeleteOrg`. */
export class DeleteClusterOrgAuthClusterResponse410ResponseBody extends messageError(
  "DeleteClusterOrgAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterDeleteOrg`. */
export class DeleteClusterOrgAuthClusterResponse429ResponseBody extends messageError(
  "DeleteClusterOrgAuthClusterResponse429ResponseBody",
) {}

/** Status 400 of `authClusterInviteInfo`. */
export class GetClusterInviteInfoResponseBody extends messageError("GetClusterInviteInfoResponseBody") {}
/** Status 401 of `authClusterInviteInfo`. */
export class GetClusterInviteInfoAuthClusterResponseBody extends messageError(
  "GetClusterInviteInfoAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterInviteInfo`. */
export class GetClusterInviteInfoAuthClusterResponseResponseBody extends messageError(
  "GetClusterInviteInfoAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterInviteInfo`. */
export class GetClusterInviteInfoAuthClusterResponse404ResponseBody extends messageError(
  "GetClusterInviteInfoAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterInviteInfo`. */
export class GetClusterInviteInfoAuthClusterResponse409ResponseBody extends messageError(
  "GetClusterInviteInfoAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterInviteInfo`. */
export class GetClusterInviteInfoAuthClusterResponse410ResponseBody extends messageError(
  "GetClusterInviteInfoAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterInviteInfo`. */
export class GetClusterInviteInfoAuthClusterResponse429ResponseBody extends messageError(
  "GetClusterInviteInfoAuthClusterResponse429ResponseBody",
) {}

/** Status 400 of `authClusterGetOrg`. */
export class GetClusterOrgResponseBody extends messageError("GetClusterOrgResponseBody") {}
/** Status 401 of `authClusterGetOrg`. */
export class GetClusterOrgAuthClusterResponseBody extends messageError(
  "GetClusterOrgAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterGetOrg`. */
export class GetClusterOrgAuthClusterResponseResponseBody extends messageError(
  "GetClusterOrgAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterGetOrg`. */
export class GetClusterOrgAuthClusterResponse404ResponseBody extends messageError(
  "GetClusterOrgAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterGetOrg`. */
export class GetClusterOrgAuthClusterResponse409ResponseBody extends messageError(
  "GetClusterOrgAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterGetOrg`. */
export class GetClusterOrgAuthClusterResponse410ResponseBody extends messageError(
  "GetClusterOrgAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterGetOrg`. */
export class GetClusterOrgAuthClusterResponse429ResponseBody extends messageError(
  "GetClusterOrgAuthClusterResponse429ResponseBody",
) {}

/**
 * One entry of the `details` list in the 400 answer of `authClusterInviteOrgMembers`. Both fields
 * are required within an entry, while the list as a whole may be absent, so a body with just
 * `message` fits the error class and one with `details: [{ path: "a" }]` does not match the
 * declared shape. This constant has to stay above the class that uses it: the `extends` clause is
 * evaluated as the module loads, and reading a `const` before its declaration has run throws a
 * ReferenceError.
 */
export const InviteClusterOrgMembersDetails = object({ path: string, message: string });
/**
 * Shares its name with the schema constant above, which TypeScript permits because types and
 * values live in separate namespaces. One import therefore gives both the schema for use at run
 * time and the type for annotations. The members are derived through `ValueOf`, so a field added
 * to the schema appears here without a second edit.
 */
export interface InviteClusterOrgMembersDetails extends ValueOf<typeof InviteClusterOrgMembersDetails> {}

/** Status 400 of `authClusterInviteOrgMembers`. */
export class InviteClusterOrgMembersResponseBody extends typedError("InviteClusterOrgMembersResponseBody", {
  message: string,
  details: optional(list(InviteClusterOrgMembersDetails)),
}) {}
/** Status 401 of `authClusterInviteOrgMembers`. */
export class InviteClusterOrgMembersAuthClusterResponseBody extends messageError(
  "InviteClusterOrgMembersAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterInviteOrgMembers`. */
export class InviteClusterOrgMembersAuthClusterResponseResponseBody extends messageError(
  "InviteClusterOrgMembersAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterInviteOrgMembers`. */
export class InviteClusterOrgMembersAuthClusterResponse404ResponseBody extends messageError(
  "InviteClusterOrgMembersAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterInviteOrgMembers`. */
export class InviteClusterOrgMembersAuthClusterResponse409ResponseBody extends messageError(
  "InviteClusterOrgMembersAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterInviteOrgMembers`. */
export class InviteClusterOrgMembersAuthClusterResponse410ResponseBody extends messageError(
  "InviteClusterOrgMembersAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterInviteOrgMembers`. */
export class InviteClusterOrgMembersAuthClusterResponse429ResponseBody extends messageError(
  "InviteClusterOrgMembersAuthClusterResponse429ResponseBody",
) {}

/** Status 400 of `authClusterListInvites`. */
export class ListClusterInvitesResponseBody extends messageError("ListClusterInvitesResponseBody") {}
/** Status 401 of `authClusterListInvites`. */
export class ListClusterInvitesAuthClusterResponseBody extends messageError(
  "ListClusterInvitesAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterListInvites`. */
export class ListClusterInvitesAuthClusterResponseResponseBody extends messageError(
  "ListClusterInvitesAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterListInvites`. */
export class ListClusterInvitesAuthClusterResponse404ResponseBody extends messageError(
  "ListClusterInvitesAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterListInvites`. */
export class ListClusterInvitesAuthClusterResponse409ResponseBody extends messageError(
  "ListClusterInvitesAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterListInvites`. */
export class ListClusterInvitesAuthClusterResponse410ResponseBody extends messageError(
  "ListClusterInvitesAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterListInvites`. */
export class ListClusterInvitesAuthClusterResponse429ResponseBody extends messageError(
  "ListClusterInvitesAuthClusterResponse429ResponseBody",
) {}

/** Status 400 of `authClusterListOrgs`. */
export class ListClusterOrgsResponseBody extends messageError("ListClusterOrgsResponseBody") {}
/** Status 401 of `authClusterListOrgs`. */
export class ListClusterOrgsAuthClusterResponseBody extends messageError(
  "ListClusterOrgsAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterListOrgs`. */
export class ListClusterOrgsAuthClusterResponseResponseBody extends messageError(
  "ListClusterOrgsAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterListOrgs`. */
export class ListClusterOrgsAuthClusterResponse404ResponseBody extends messageError(
  "ListClusterOrgsAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterListOrgs`. */
export class ListClusterOrgsAuthClusterResponse409ResponseBody extends messageError(
  "ListClusterOrgsAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterListOrgs`. */
export class ListClusterOrgsAuthClusterResponse410ResponseBody extends messageError(
  "ListClusterOrgsAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterListOrgs`. */
export class ListClusterOrgsAuthClusterResponse429ResponseBody extends messageError(
  "ListClusterOrgsAuthClusterResponse429ResponseBody",
) {}

/** Status 400 of `authClusterReissueOwnerKey`. */
export class ReissueOwnerKeyResponseBody extends messageError("ReissueOwnerKeyResponseBody") {}
/** Status 401 of `authClusterReissueOwnerKey`. */
export class ReissueOwnerKeyAuthClusterResponseBody extends messageError(
  "ReissueOwnerKeyAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterReissueOwnerKey`. */
export class ReissueOwnerKeyAuthClusterResponseResponseBody extends messageError(
  "ReissueOwnerKeyAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterReissueOwnerKey`. */
export class ReissueOwnerKeyAuthClusterResponse404ResponseBody extends messageError(
  "ReissueOwnerKeyAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterReissueOwnerKey`. */
export class ReissueOwnerKeyAuthClusterResponse409ResponseBody extends messageError(
  "ReissueOwnerKeyAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterReissueOwnerKey`. */
export class ReissueOwnerKeyAuthClusterResponse410ResponseBody extends messageError(
  "ReissueOwnerKeyAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterReissueOwnerKey`. */
export class ReissueOwnerKeyAuthClusterResponse429ResponseBody extends messageError(
  "ReissueOwnerKeyAuthClusterResponse429ResponseBody",
) {}

/** Status 400 of `authClusterRevokeInvite`. */
export class RevokeClusterInviteResponseBody extends messageError("RevokeClusterInviteResponseBody") {}
/** Status 401 of `authClusterRevokeInvite`. */
export class RevokeClusterInviteAuthClusterResponseBody extends messageError(
  "RevokeClusterInviteAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterRevokeInvite`. */
export class RevokeClusterInviteAuthClusterResponseResponseBody extends messageError(
  "RevokeClusterInviteAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterRevokeInvite`. */
export class RevokeClusterInviteAuthClusterResponse404ResponseBody extends messageError(
  "RevokeClusterInviteAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterRevokeInvite`. */
export class RevokeClusterInviteAuthClusterResponse409ResponseBody extends messageError(
  "RevokeClusterInviteAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterRevokeInvite`. */
export class RevokeClusterInviteAuthClusterResponse410ResponseBody extends messageError(
  "RevokeClusterInviteAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterRevokeInvite`. */
export class RevokeClusterInviteAuthClusterResponse429ResponseBody extends messageError(
  "RevokeClusterInviteAuthClusterResponse429ResponseBody",
) {}

/** Status 400 of `authClusterSuspendOrg`. */
export class SuspendClusterOrgResponseBody extends messageError("SuspendClusterOrgResponseBody") {}
/** Status 401 of `authClusterSuspendOrg`. */
export class SuspendClusterOrgAuthClusterResponseBody extends messageError(
  "SuspendClusterOrgAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterSuspendOrg`. */
export class SuspendClusterOrgAuthClusterResponseResponseBody extends messageError(
  "SuspendClusterOrgAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterSuspendOrg`. */
export class SuspendClusterOrgAuthClusterResponse404ResponseBody extends messageError(
  "SuspendClusterOrgAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterSuspendOrg`. */
export class SuspendClusterOrgAuthClusterResponse409ResponseBody extends messageError(
  "SuspendClusterOrgAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterSuspendOrg`. */
export class SuspendClusterOrgAuthClusterResponse410ResponseBody extends messageError(
  "SuspendClusterOrgAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterSuspendOrg`. */
export class SuspendClusterOrgAuthClusterResponse429ResponseBody extends messageError(
  "SuspendClusterOrgAuthClusterResponse429ResponseBody",
) {}

/** Status 400 of `authClusterUnsuspendOrg`. */
export class UnsuspendClusterOrgResponseBody extends messageError("UnsuspendClusterOrgResponseBody") {}
/** Status 401 of `authClusterUnsuspendOrg`. */
export class UnsuspendClusterOrgAuthClusterResponseBody extends messageError(
  "UnsuspendClusterOrgAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterUnsuspendOrg`. */
export class UnsuspendClusterOrgAuthClusterResponseResponseBody extends messageError(
  "UnsuspendClusterOrgAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterUnsuspendOrg`. */
export class UnsuspendClusterOrgAuthClusterResponse404ResponseBody extends messageError(
  "UnsuspendClusterOrgAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterUnsuspendOrg`. */
export class UnsuspendClusterOrgAuthClusterResponse409ResponseBody extends messageError(
  "UnsuspendClusterOrgAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterUnsuspendOrg`. */
export class UnsuspendClusterOrgAuthClusterResponse410ResponseBody extends messageError(
  "UnsuspendClusterOrgAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterUnsuspendOrg`. */
export class UnsuspendClusterOrgAuthClusterResponse429ResponseBody extends messageError(
  "UnsuspendClusterOrgAuthClusterResponse429ResponseBody",
) {}

/** Status 400 of `authClusterUpdateInvite`. */
export class UpdateClusterInviteResponseBody extends messageError("UpdateClusterInviteResponseBody") {}
/** Status 401 of `authClusterUpdateInvite`. */
export class UpdateClusterInviteAuthClusterResponseBody extends messageError(
  "UpdateClusterInviteAuthClusterResponseBody",
) {}
/** Status 403 of `authClusterUpdateInvite`. */
export class UpdateClusterInviteAuthClusterResponseResponseBody extends messageError(
  "UpdateClusterInviteAuthClusterResponseResponseBody",
) {}
/** Status 404 of `authClusterUpdateInvite`. */
export class UpdateClusterInviteAuthClusterResponse404ResponseBody extends messageError(
  "UpdateClusterInviteAuthClusterResponse404ResponseBody",
) {}
/** Status 409 of `authClusterUpdateInvite`. */
export class UpdateClusterInviteAuthClusterResponse409ResponseBody extends messageError(
  "UpdateClusterInviteAuthClusterResponse409ResponseBody",
) {}
/** Status 410 of `authClusterUpdateInvite`. */
export class UpdateClusterInviteAuthClusterResponse410ResponseBody extends messageError(
  "UpdateClusterInviteAuthClusterResponse410ResponseBody",
) {}
/** Status 429 of `authClusterUpdateInvite`. */
export class UpdateClusterInviteAuthClusterResponse429ResponseBody extends messageError(
  "UpdateClusterInviteAuthClusterResponse429ResponseBody",
) {}
