import {
  boolean,
  enumeration,
  extensible,
  integer,
  lazy,
  list,
  map,
  nullable,
  number,
  object,
  optional,
  type Schema,
  string,
  twoWay,
  union,
  type ValueOf,
} from "../../lib/schema.ts";

/** Whether an organization is in use. */
export const BasicOrganizationStatus = enumeration({
  Active: "active",
  Suspended: "suspended",
  Deleted: "deleted",
});
export type BasicOrganizationStatus = ValueOf<typeof BasicOrganizationStatus>;

/** The address of an organization's own list of releases, in place of the usual one. */
export const OrganizationCodeConfig = object({
  releaseManifestUrl: string,
});
export interface OrganizationCodeConfig extends ValueOf<typeof OrganizationCodeConfig> {}

/** Any JSON value but null, which may stand only inside a list or an object. */
export const Schema1: Schema<Schema1> = union(
  string,
  number,
  boolean,
  list(nullable(lazy(() => Schema1))),
  map(nullable(lazy(() => Schema1))),
);
export type Schema1 =
  string | number | boolean | readonly (Schema1 | null)[] | { readonly [key: string]: Schema1 | null };

/** What is stored about an organization, free keys included. */
export const OrganizationMetadataOutput = extensible(
  { codeConfig: optional(nullable(OrganizationCodeConfig)) },
  // A null may be sent, though none is ever answered.
  twoWay(Schema1, nullable(Schema1)),
);
export interface OrganizationMetadataOutput extends ValueOf<typeof OrganizationMetadataOutput> {}

/** An organization as the sign-in service knows it. */
export const BasicOrganization = object({
  id: string,
  name: string,
  slug: string,
  logo: nullable(string),
  createdAt: string,
  status: BasicOrganizationStatus,
  metadata: nullable(OrganizationMetadataOutput),
});
export interface BasicOrganization extends ValueOf<typeof BasicOrganization> {}

/** The time after which an API quota starts anew. */
export const Period = enumeration({ Day: "day", Month: "month" });
export type Period = ValueOf<typeof Period>;

/** The time after which a budget starts anew. */
export const ClusterInviteSeedBudgetPeriod = enumeration({
  Daily: "daily",
  Weekly: "weekly",
  Monthly: "monthly",
});
export type ClusterInviteSeedBudgetPeriod = ValueOf<typeof ClusterInviteSeedBudgetPeriod>;

/** The API quota of the organization that an invitation will create. */
export const ClusterInviteSeedQuota = object({
  enabled: boolean,
  period: nullable(Period),
  max: nullable(integer),
});
export interface ClusterInviteSeedQuota extends ValueOf<typeof ClusterInviteSeedQuota> {}

/** How many jobs and services the organization that an invitation will create may have running. */
export const ClusterInviteSeedCompute = object({
  enabled: boolean,
  maxLiveJobs: nullable(integer),
  maxLiveServices: nullable(integer),
});
export interface ClusterInviteSeedCompute extends ValueOf<typeof ClusterInviteSeedCompute> {}

/** The budget of the organization that an invitation will create. */
export const ClusterInviteSeedBudget = object({
  enabled: boolean,
  period: nullable(ClusterInviteSeedBudgetPeriod),
  limit: nullable(number),
});
export interface ClusterInviteSeedBudget extends ValueOf<typeof ClusterInviteSeedBudget> {}

/** The currency of all model prices, or null while none is set. */
export const ClusterCurrencyResponse = object({
  currency: nullable(string),
});
export interface ClusterCurrencyResponse extends ValueOf<typeof ClusterCurrencyResponse> {}

/** Whether the caller holds the role that was asked about. */
export const CheckPermissionResponse = object({
  allowed: boolean,
});
export interface CheckPermissionResponse extends ValueOf<typeof CheckPermissionResponse> {}
