/*
 * Shapes the credentials for calls that take their own, with one schema for each combination of
 * fields. Operations that need the same combination share a schema through an alias, so a field
 * added for one of them is added for the others too.
 */
import { object, optional, string, type ValueOf } from "../../lib/schema.ts";

// What a caller passes with a call that does not use the client's own credential.

export const AnalyticsCaptureSecurity = object({ analyticsCaptureKey: string });
export interface AnalyticsCaptureSecurity extends ValueOf<typeof AnalyticsCaptureSecurity> {}

export const EvaluationSecurity = object({ evaluationKeyAuth: string });
export interface EvaluationSecurity extends ValueOf<typeof EvaluationSecurity> {}
export {
  EvaluationSecurity as EvaluateFeatureFlagsSecurity,
  EvaluationSecurity as EvaluateFeatureFlagsWithTraitsSecurity,
};

/**
 * Both fields are optional, so a bearer token, a cookie, both or even `{}` fit this shape. The
 * other schemas here require their single field.
 */
export const OrganizationSecurity = object({ bearerAuth: optional(string), sessionCookie: optional(string) });
export interface OrganizationSecurity extends ValueOf<typeof OrganizationSecurity> {}
export { OrganizationSecurity as GetOrgByIdSecurity, OrganizationSecurity as UpdateOrganizationSecurity };

export const SessionCookieSecurity = object({ sessionCookie: string });
export interface SessionCookieSecurity extends ValueOf<typeof SessionCookieSecurity> {}
export {
  SessionCookieSecurity as ExchangeSessionTokenSecurity,
  SessionCookieSecurity as GetPendingInvitationSecurity,
  SessionCookieSecurity as InviteClusterOrgMembersSecurity,
};
