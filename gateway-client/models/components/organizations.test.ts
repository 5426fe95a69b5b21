/*
 * Checks that reading organisation metadata gathers unnamed keys under `additionalProperties` and
 * that writing spreads them back out.
 */
import { expect, test } from "vitest";
import { OrganizationMetadataOutput } from "./organizations.ts";

test("free keys are kept; a null among them may be sent but is never read", () => {
  const free = { team_colours: { main: ["red", null] } };
  expect(OrganizationMetadataOutput.read({ codeConfig: null, ...free })).toEqual({
    ok: true,
    value: { codeConfig: null, additionalProperties: free },
  });
  // `Schema1` admits null only inside a list or object, as in `free`, not as a key's whole value.
  expect(OrganizationMetadataOutput.read({ note: null }).ok).toBe(false);
  // On a name clash the declared `codeConfig` wins over the free key.
  expect(
    OrganizationMetadataOutput.write({
      codeConfig: { releaseManifestUrl: "https://a.example" },
      additionalProperties: { note: null, codeConfig: "overruled" },
    } as never),
  ).toEqual({ ok: true, value: { note: null, codeConfig: { releaseManifestUrl: "https://a.example" } } });
});
