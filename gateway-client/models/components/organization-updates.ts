import { type InputOf, object } from "../../lib/schema.ts";
import { OrganizationMetadataOutput } from "./organizations.ts";

/** Metadata to merge into that of an organisation, key by key. */
export const UpdateOrganizationBody = object({
  metadata: OrganizationMetadataOutput,
});
export interface UpdateOrganizationBody extends InputOf<typeof UpdateOrganizationBody> {}

/** What is sent has the same form as what the gateway reports. */
export { OrganizationMetadataOutput as OrganizationMetadata, Schema1 as Schema0 } from "./organizations.ts";
