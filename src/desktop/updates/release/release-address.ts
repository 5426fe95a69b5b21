import type { BrandRecord } from "../../../shared/brand/brand-record.ts";
import { ensure } from "../ensure.ts";

export type ReleaseBrand = Pick<BrandRecord, "profile" | "releases"> & { brand: { id: string } };

const MAX_PROFILE_CHARACTERS = 223;

/** Where the releases of this brand and profile lie, with a slash at the end. */
export function profileBase({ profile, releases }: ReleaseBrand): string {
  const base = httpsUrl(releases.baseUrl);
  base.pathname = `${base.pathname.replace(/\/+$/, "")}/`;
  const isKnown = profile.length <= MAX_PROFILE_CHARACTERS && /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*$/.test(profile);
  ensure(isKnown, "Invalid release profile");
  return profile === "default" ? base.href : `${base.href}organizations/${profile}/`;
}

export const feedUrl = (brand: ReleaseBrand) => `${profileBase(brand)}latest/manifest.json`;

/** Parses an address that holds no credentials and that every program reads alike. */
export function httpsUrl(value: unknown): URL {
  const isPlain = typeof value === "string" && value === value.trim() && !/[\\?#\p{Cc}\p{Cf}]/u.test(value);
  ensure(isPlain, "Invalid release URL");
  const url = new URL(value);
  ensure(
    url.protocol === "https:" && !(url.username || url.password || url.search || url.hash),
    "Release URL must use HTTPS without credentials, query strings or fragments",
  );
  return url;
}
