/*
 * Defines the schemas for API keys, invitations, service accounts, teams and cluster
 * organizations, and derives the static types from them. Records that several operations have in
 * common are declared once and exported again under operation-specific names; such an alias is the
 * same schema object, so editing one record changes every operation that uses it. Small records
 * are nested into answer wrappers further down, and because the schemas are built while the module
 * loads, a nested one must be declared before its user.
 */
import {
  boolean,
  enumeration,
  type InputOf,
  list,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import * as components from "../../models/components/index.ts";

export const UserType = enumeration({ User: "user", ServiceAccount: "service-account" });
/**
 * A type alias here, where the object schemas use interfaces, because an interface cannot extend a
 * union of string values.
 */
export type UserType = ValueOf<typeof UserType>;
export {
  UserType as ApiKeyUserType,
  UserType as ListScopedApiKeysUserType,
  UserType as ListServiceAccountApiKeysUserType,
  UserType as ReissueOwnerKeyUserType,
  UserType as UpdateScopedApiKeyUserType,
};

/**
 * Optional and nullable are separate allowances: `orgId` and `teamId` must be present but may be
 * null, `key` may be missing but not null, and `name` may be either. One schema covers creating,
 * listing and updating keys, so even the type of a create answer makes the caller handle a missing
 * `key`.
 */
export const ScopedApiKey = object({
  id: string,
  name: optional(nullable(string)),
  key: optional(string),
  prefix: optional(nullable(string)),
  start: optional(nullable(string)),
  userId: string,
  userType: UserType,
  orgId: nullable(string),
  teamId: nullable(string),
  scopes: list(string),
  expiresAt: optional(nullable(string)),
});
export interface ScopedApiKey extends ValueOf<typeof ScopedApiKey> {}
/**
 * `ListServiceAccountApiKeysResponseBody` names a single key here, not a list. The errors folder
 * has a class of the same name for status 400, so the import path decides which one is meant.
 */
export {
  ScopedApiKey as AcceptClusterInviteApiKey,
  ScopedApiKey as ApiKey,
  ScopedApiKey as CreateScopedApiKeyResponseBody,
  ScopedApiKey as ListServiceAccountApiKeysResponseBody,
  ScopedApiKey as ResponseBody,
  ScopedApiKey as UpdateScopedApiKeyResponseBody,
};

/**
 * Times are plain strings and are not turned into `Date` objects by this schema. `claimedAt` and
 * `createdOrgId` can be absent or null, so test them with `== null` to cover both.
 */
export const Invitation = object({
  id: string,
  token: optional(string),
  email: nullable(string),
  suggestedOrgName: nullable(string),
  seedAvailableModels: list(string),
  seedQuota: optional(components.ClusterInviteSeedQuota),
  seedCompute: optional(components.ClusterInviteSeedCompute),
  seedBudget: optional(components.ClusterInviteSeedBudget),
  provisioningConfiguredByUserId: optional(string),
  expiresAt: string,
  createdAt: string,
  claimedAt: optional(nullable(string)),
  createdOrgId: optional(nullable(string)),
  emailSent: optional(nullable(boolean)),
});
export interface Invitation extends ValueOf<typeof Invitation> {}
export { Invitation as ListClusterInvitesInvitations, Invitation as UpdateClusterInviteInvitation };

/**
 * `expiresIn` falls back to 3600 when it is left out, while `audience` and `externalUserId` have
 * no fallback and must be given.
 */
export const TokenExchange = object({
  audience: string,
  externalUserId: string,
  expiresIn: withDefault(number, 3600),
  permissions: optional(list(string)),
});
/**
 * Derived with `InputOf` because callers write this value: the side before defaults are applied
 * lets them omit `expiresIn`, whereas `ValueOf` describes the value after reading.
 */
export interface TokenExchange extends InputOf<typeof TokenExchange> {}
export { TokenExchange as ExchangeApiKeyTokenRequestBody, TokenExchange as GetJwtFromKeyRequestBody };

export const Naming = object({
  name: string,
});
export interface Naming extends InputOf<typeof Naming> {}
export {
  Naming as CreateServiceAccountRequestBody,
  Naming as CreateTeamRequestBody,
  Naming as UpdateTeamRequestBody,
};

export const ServiceAccount = object({
  id: string,
  orgId: string,
  name: string,
  createdAt: string,
});
export interface ServiceAccount extends ValueOf<typeof ServiceAccount> {}
export { ServiceAccount as GetServiceAccountServiceAccount, ServiceAccount as ServiceAccounts };

export const Team = object({
  id: string,
  name: string,
  organizationId: string,
  createdAt: string,
  updatedAt: string,
});
export interface Team extends ValueOf<typeof Team> {}
export { Team as GetTeamTeam, Team as Teams, Team as UpdateTeamTeam };

/**
 * Carries its own `id` beside `userId`, so the two must not be swapped when a member is addressed.
 */
export const Member = object({
  id: string,
  teamId: string,
  userId: string,
  createdAt: string,
});
export interface Member extends ValueOf<typeof Member> {}
export { Member as Members };

export const OrganizationStatus = enumeration({
  Active: "active",
  Suspended: "suspended",
  Deleted: "deleted",
});
export type OrganizationStatus = ValueOf<typeof OrganizationStatus>;
export { OrganizationStatus as GetClusterOrgStatus, OrganizationStatus as ListClusterOrgsStatus };

/**
 * A missing `memberCount` or `apiKeyCount` means the count was not given, which is different from
 * a count of 0; a truthiness test would confuse the two.
 */
export const ClusterOrganization = object({
  id: string,
  slug: string,
  name: string,
  logo: nullable(string),
  status: OrganizationStatus,
  createdAt: string,
  memberCount: optional(number),
  apiKeyCount: optional(number),
});
export interface ClusterOrganization extends ValueOf<typeof ClusterOrganization> {}
export { ClusterOrganization as GetClusterOrgResponseBody, ClusterOrganization as Organizations };

export const QuotaPeriod = enumeration({ Day: "day", Month: "month" });
export type QuotaPeriod = InputOf<typeof QuotaPeriod>;
export { QuotaPeriod as GetOrgQuotaQuotaPeriod, QuotaPeriod as UpdateOrgQuotaQuotaPeriod };

export const Confirmation = object({
  message: string,
});
export interface Confirmation extends ValueOf<typeof Confirmation> {}
export {
  Confirmation as DeleteClusterOrgResponseBody,
  Confirmation as RevokeClusterInviteResponseBody,
  Confirmation as SuspendClusterOrgResponseBody,
  Confirmation as UnsuspendClusterOrgResponseBody,
};

/**
 * `deleted` is any boolean, not the literal true, so an answer that reads without error does not
 * by itself say that the deletion happened.
 */
export const Deletion = object({
  id: string,
  deleted: boolean,
});
export interface Deletion extends ValueOf<typeof Deletion> {}
export {
  Deletion as DeleteServiceAccountApiKeyResponseBody,
  Deletion as DeleteServiceAccountResponseBody,
  Deletion as DeleteTeamResponseBody,
  Deletion as RemoveTeamMemberResponseBody,
};

export const TeamAnswer = object({
  team: Team,
});
export interface TeamAnswer extends ValueOf<typeof TeamAnswer> {}
/**
 * These names also exist as status 400 error classes in the errors folder; here they stand for the
 * successful answer that wraps a team.
 */
export {
  TeamAnswer as CreateTeamResponseBody,
  TeamAnswer as GetTeamResponseBody,
  TeamAnswer as UpdateTeamResponseBody,
};

export const InvitationAnswer = object({
  invitation: Invitation,
});
export interface InvitationAnswer extends ValueOf<typeof InvitationAnswer> {}
export {
  InvitationAnswer as CreateClusterInviteResponseBody,
  InvitationAnswer as UpdateClusterInviteResponseBody,
};

export const ExchangedToken = object({
  token: string,
});
export interface ExchangedToken extends ValueOf<typeof ExchangedToken> {}
export { ExchangedToken as ExchangeApiKeyTokenResponseBody, ExchangedToken as GetJwtFromKeyResponseBody };

/**
 * Nothing here ties the fields together: `quotaEnabled` can be true while `quotaPeriod` or
 * `quotaMax` is null, so readers need to check each one.
 */
export const OrganizationQuota = object({
  id: string,
  quotaEnabled: boolean,
  quotaPeriod: nullable(QuotaPeriod),
  quotaMax: nullable(number),
});
export interface OrganizationQuota extends ValueOf<typeof OrganizationQuota> {}
export { OrganizationQuota as GetOrgQuotaResponseBody, OrganizationQuota as UpdateOrgQuotaResponseBody };

export const OrganizationRateLimit = object({
  id: string,
  rateLimitEnabled: boolean,
  rateLimitTimeWindow: nullable(number),
  rateLimitMax: nullable(number),
});
export interface OrganizationRateLimit extends ValueOf<typeof OrganizationRateLimit> {}
export {
  OrganizationRateLimit as GetOrgRateLimitResponseBody,
  OrganizationRateLimit as UpdateOrgRateLimitResponseBody,
};

/**
 * Unlike in `ScopedApiKey`, `key` is required here, so an answer without it is refused instead of
 * being read with the key undefined.
 */
export const RegeneratedApiKey = object({
  id: string,
  key: string,
  start: string,
});
export interface RegeneratedApiKey extends ValueOf<typeof RegeneratedApiKey> {}
export {
  RegeneratedApiKey as RegenerateScopedApiKeyResponseBody,
  RegeneratedApiKey as RegenerateServiceAccountApiKeyResponseBody,
};
