/*
 * Decides whether a parsed manifest offers an update for this machine. It works out which file
 * name, format and address the release must have from the brand, version and platform, and accepts
 * the listed asset only if it agrees exactly. Size and checksum are the values taken from the
 * manifest on their form alone, and `checkAsset` tests them here and again before a download. The
 * version comparison comes last, so a faulty manifest is an error even when it is not newer.
 */
import { asArray, asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { ensure } from "../ensure.ts";
import { httpsUrl, profileBase, type ReleaseBrand } from "./release-address.ts";

export interface ReleaseAsset {
  name: string;
  url: string;
  size: number;
  sha256: string;
}

export interface AvailableRelease {
  version: string;
  asset: ReleaseAsset;
}

export interface Target {
  platform: NodeJS.Platform;
  arch: string;
}

interface Running extends Target {
  brand: ReleaseBrand;
  currentVersion: string;
}

const MAX_ASSET_BYTES = 4 * 1024 ** 3;
/**
 * Three numbers without leading zeros: "1.10.0" fits, while "1.02.0", "v1.2.0" and "1.2.0-beta" do
 * not.
 */
const VERSION = /^(?:0|[1-9]\d*)(?:\.(?:0|[1-9]\d*)){2}$/;
/**
 * Starts and ends with a letter or digit; inside, spaces, dots, underscores and hyphens may stand
 * too.
 */
const PRODUCT_NAME = /^[\p{L}\p{N}](?:[\p{L}\p{N} ._-]*[\p{L}\p{N}])?$/u;
const FILE_NAME = /^[\p{L}\p{N}][\p{L}\p{N}._-]*$/u;
/**
 * Windows reserves these names for devices, with superscript digits as well.
 */
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)[0-9¹²³])$/iu;

/** The release that the manifest describes, when it is newer than the running version and meant for it. */
export function readManifest(value: unknown, running: Running): AvailableRelease | null {
  const manifest = asRecord(value);
  ensure(manifest !== null, "Invalid release manifest");
  ensure(manifest.schemaVersion === 1, "Unsupported release manifest schema");
  const product = asRecord(manifest.product);
  ensure(product !== null, "Invalid release product");
  ensure(product.id === running.brand.brand.id, "Release manifest belongs to another product");
  const fileName = productFileName(product.name);
  const { version } = manifest;
  // The running version is held to the same form, because `isNewer` compares both number by
  // number.
  ensure(isVersion(version) && isVersion(running.currentVersion), "Invalid stable release version");
  const listed = asArray(manifest.assets);
  ensure(listed !== null, "Invalid release manifest assets");
  const expected = expectedAsset(fileName, version, running);
  const asset = onlyAsset(listed, expected.os, running.arch);
  // Built here and not taken from the manifest, so the manifest cannot send the download to
  // another address.
  const url = `${profileBase(running.brand)}v${version}/${encodeURIComponent(expected.name)}`;
  ensure(
    asset.format === expected.format && asset.name === expected.name && asset.url === url,
    "Release asset does not match this brand, profile, version and desktop target",
  );
  // The cast proves nothing; `checkAsset` below tests both values before they are returned.
  const { size, sha256 } = asset as JsonRecord & Pick<ReleaseAsset, "size" | "sha256">;
  const release = { version, asset: { name: expected.name, url, size, sha256 } };
  checkAsset(release.asset);
  return isNewer(version, running.currentVersion) ? release : null;
}

export function checkAsset({ name, url, size, sha256 }: ReleaseAsset): void {
  ensure(FILE_NAME.test(name) && Buffer.byteLength(name) <= 255, "Invalid release asset name");
  httpsUrl(url);
  ensure(Number.isSafeInteger(size) && size > 0 && size <= MAX_ASSET_BYTES, "Invalid release asset size");
  ensure(typeof sha256 === "string" && /^[0-9a-f]{64}$/.test(sha256), "Invalid release asset checksum");
}

/** The name becomes part of a file's name, on every system. */
function productFileName(name: unknown): string {
  const isName =
    typeof name === "string" &&
    name === name.normalize("NFC") &&
    [...name].length <= 120 &&
    PRODUCT_NAME.test(name);
  ensure(isName, "Invalid release product name");
  // "My App" becomes "My-App", and several spaces in a row become one hyphen.
  const file = name.replace(/\s+/g, "-");
  const isFile =
    FILE_NAME.test(file) &&
    Buffer.byteLength(file) <= 120 &&
    !WINDOWS_DEVICE.test(file.split(".", 1)[0] ?? "");
  ensure(isFile, "Invalid release product file name");
  return file;
}

/**
 * "My-App", version 2.0.0, on Linux with x64 gives "My-App-2.0.0-x86_64.AppImage". Only this file
 * name uses another word for the architecture; the manifest's `arch` field is still compared with
 * "x64".
 */
function expectedAsset(product: string, version: string, { platform, arch }: Target) {
  ensure(arch === "x64" || arch === "arm64", "Unsupported update architecture");
  const name = `${product}-${version}`;
  if (platform === "darwin") return { os: "darwin", format: "dmg", name: `${name}-${arch}.dmg` };
  if (platform === "linux") {
    return {
      os: "linux",
      format: "appimage",
      name: `${name}-${arch === "x64" ? "x86_64" : arch}.AppImage`,
    };
  }
  ensure(platform === "win32" && arch === "x64", "Unsupported update platform");
  return { os: "windows", format: "exe", name: `${name}-x64-setup.exe` };
}

function onlyAsset(listed: unknown[], os: string, arch: string): JsonRecord {
  const assets = listed.map((entry) => {
    const asset = asRecord(entry);
    ensure(asset !== null, "Invalid release asset");
    return asset;
  });
  // Two entries for one target are refused like none, since neither could be preferred.
  const [asset, ...others] = assets.filter(
    (candidate) => candidate.surface === "desktop" && candidate.os === os && candidate.arch === arch,
  );
  ensure(
    asset !== undefined && others.length === 0,
    "Expected exactly one release asset for this desktop target",
  );
  return asset;
}

function isVersion(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value.length <= 50 &&
    VERSION.test(value) &&
    value.split(".").every((part) => Number.isSafeInteger(Number(part)))
  );
}

/**
 * The first part that differs decides: 1.10.0 against 1.9.3 gives the differences 0, 1 and -3, so
 * it is newer. Equal versions have no such part and count as not newer.
 */
function isNewer(version: string, than: string): boolean {
  const older = than.split(".").map(Number);
  const differences = version.split(".").map((part, place) => Number(part) - (older[place] ?? 0));
  return (differences.find((difference) => difference !== 0) ?? 0) > 0;
}
