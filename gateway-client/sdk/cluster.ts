import { authClusterAcceptInvite } from "../funcs/authClusterAcceptInvite.ts";
import { authClusterCreateInvite } from "../funcs/authClusterCreateInvite.ts";
import { authClusterDeleteOrg } from "../funcs/authClusterDeleteOrg.ts";
import { authClusterGetOrg } from "../funcs/authClusterGetOrg.ts";
import { authClusterInviteInfo } from "../funcs/authClusterInviteInfo.ts";
import { authClusterInviteOrgMembers } from "../funcs/authClusterInviteOrgMembers.ts";
import { authClusterListInvites } from "../funcs/authClusterListInvites.ts";
import { authClusterListOrgs } from "../funcs/authClusterListOrgs.ts";
import { authClusterReissueOwnerKey } from "../funcs/authClusterReissueOwnerKey.ts";
import { authClusterRevokeInvite } from "../funcs/authClusterRevokeInvite.ts";
import { authClusterSuspendOrg } from "../funcs/authClusterSuspendOrg.ts";
import { authClusterUnsuspendOrg } from "../funcs/authClusterUnsuspendOrg.ts";
import { authClusterUpdateInvite } from "../funcs/authClusterUpdateInvite.ts";
import { group } from "../lib/group.ts";

/** The cluster's organisations and the invitations to it. */
export class Cluster extends group({
  createInvite: authClusterCreateInvite,
  listInvites: authClusterListInvites,
  updateInvite: authClusterUpdateInvite,
  revokeInvite: authClusterRevokeInvite,
  listOrgs: authClusterListOrgs,
  getOrg: authClusterGetOrg,
  deleteOrg: authClusterDeleteOrg,
  inviteOrgMembers: authClusterInviteOrgMembers,
  suspendOrg: authClusterSuspendOrg,
  unsuspendOrg: authClusterUnsuspendOrg,
  reissueOwnerKey: authClusterReissueOwnerKey,
  inviteInfo: authClusterInviteInfo,
  acceptInvite: authClusterAcceptInvite,
}) {}
