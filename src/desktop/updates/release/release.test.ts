/*
 * Follows a release from the feed to the disk: its address, the manifest, the check for a newer
 * version and the download. The tests share one valid manifest and one description of the running
 * machine, and a refusal comes from a small change to them or to the answer. Nothing goes over the
 * network, because `answering` makes the `Fetch` that the code under test is given.
 */
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { Readable } from "node:stream";
import { beforeEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../host/files/temporary-folder.fixture.ts";
import { feedUrl, httpsUrl, type ReleaseBrand } from "./release-address.ts";
import { downloadRelease } from "./release-download.ts";
import { fetchAvailableRelease } from "./release-feed.ts";
import { readManifest } from "./release-manifest.ts";
import type { Fetch } from "./release-request.ts";

const brand: ReleaseBrand = {
  profile: "default",
  releases: { baseUrl: "https://releases.example/code//" },
  brand: { id: "vorq-code" },
};
const sha256 = "0".repeat(64);
/**
 * Versions compare as numbers: 1.2.10 is newer than 1.2.9, although as text it would sort first,
 * and 1.10.0 is newer than both.
 */
const running = { brand, currentVersion: "1.2.9", platform: "linux" as const, arch: "x64" };

const asset = {
  ...{ surface: "desktop", os: "linux", arch: "x64", format: "appimage", size: 12, sha256 },
  name: "VORQ-Code-1.2.10-x86_64.AppImage",
  url: "https://releases.example/code/v1.2.10/VORQ-Code-1.2.10-x86_64.AppImage",
};
/**
 * Only the first asset fits the running machine. The others differ in surface or system, and
 * counting them would break the rule of exactly one match.
 */
const manifest = {
  schemaVersion: 1,
  product: { id: "vorq-code", name: "VORQ Code" },
  version: "1.2.10",
  assets: [asset, { ...asset, surface: "cli" }, { ...asset, os: "darwin" }],
};

/**
 * A text goes out as one chunk in a new stream at each call, whereas a given stream is handed over
 * as it is and can be read just once.
 */
const answering =
  (body: string | Readable, { status = 200, headers = {} } = {}): Fetch =>
  async () => ({
    status,
    headers,
    body: typeof body === "string" ? Readable.from([Buffer.from(body)]) : body,
  });

test("a release counts when it is newer and exactly what this machine expects", () => {
  const { name, url, size } = asset;
  expect(readManifest(manifest, running)).toEqual({ version: "1.2.10", asset: { name, url, size, sha256 } });
  expect(readManifest(manifest, { ...running, currentVersion: "1.2.10" })).toBeNull();
  expect(readManifest(manifest, { ...running, currentVersion: "1.10.0" })).toBeNull();
});

// Each change replaces whole top-level keys. Version 1.2.11 fails because the asset's name and
// address still say 1.2.10. The extra deb counts as a second match, so the format doesn't narrow
// the choice.
test.each([
  ["Unsupported release manifest schema", { schemaVersion: "1" }],
  ["Release manifest belongs to another product", { product: { id: "other", name: "Other" } }],
  ["Invalid release product file name", { product: { id: "vorq-code", name: "Com¹" } }],
  ["Invalid stable release version", { version: "1.3.0-beta.1" }],
  ["Invalid stable release version", { version: "01.3.0" }],
  ["Expected exactly one release asset", { assets: [asset, { ...asset, format: "deb" }] }],
  ["Expected exactly one release asset", { assets: [] }],
  ["does not match this brand", { assets: [{ ...asset, url: `${asset.url}?x` }] }],
  ["does not match this brand", { version: "1.2.11" }],
  ["Invalid release asset size", { assets: [{ ...asset, size: 2 ** 33 }] }],
  ["Invalid release asset checksum", { assets: [{ ...asset, sha256: "F".repeat(64) }] }],
])("a manifest is refused: %s %j", (message, change) => {
  expect(() => readManifest({ ...manifest, ...change }, running)).toThrow(message);
});

test("addresses name one place, by HTTPS, and hold no secret", () => {
  expect(feedUrl(brand)).toBe("https://releases.example/code/latest/manifest.json");
  expect(feedUrl({ ...brand, profile: "team-2" })).toContain("/code/organizations/team-2/latest/");
  expect(() => feedUrl({ ...brand, profile: "../x" })).toThrow("Invalid release profile");
  // `URL` gives an empty `search` for a lone question mark and trims a leading space, so the
  // parsed parts alone wouldn't reveal the last two.
  for (const address of [
    "http://a.example",
    "https://ana@a.example",
    "https://a.example?",
    " https://a.example",
  ]) {
    expect(() => httpsUrl(address)).toThrow(/URL/);
  }
});

test("a manifest that is too long, cut off or comes from elsewhere is refused", async () => {
  const check = (fetch: Fetch) => fetchAvailableRelease({ ...running, fetch });
  const text = JSON.stringify(manifest);
  expect(await check(answering(text))).toMatchObject({ version: "1.2.10" });
  await expect(check(answering(text, { status: 302 }))).rejects.toThrow("invalid response or redirect");
  await expect(check(answering(text, { headers: { "content-encoding": "gzip" } }))).rejects.toThrow(
    "encoded",
  );
  await expect(check(answering(text, { headers: { "content-length": "9999" } }))).rejects.toThrow(
    "Incomplete",
  );
  // One byte over 1 MiB (1,048,576). Blanks aren't JSON either, so the message proves that the
  // size is checked before parsing.
  await expect(check(answering(" ".repeat(1_048_577)))).rejects.toThrow("exceeds its size limit");
});

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

/**
 * Twelve bytes, the size that `asset` declares. "old release!" also has twelve, so only its
 * checksum gives it away.
 */
const content = "new release!";
const release = { ...asset, sha256: createHash("sha256").update(content).digest("hex") };

test("a download is kept once it is proved to be the release", async () => {
  const onProgress = vi.fn();
  const path = await downloadRelease(release, { folder, onProgress, fetch: answering(content) });
  expect(readFileSync(path, "utf8")).toBe(content);
  expect(path.endsWith(asset.name)).toBe(true);
  // The body is a single chunk, so progress goes from 0 straight to 100.
  expect(onProgress.mock.calls.flat()).toEqual([0, 100]);
});

test("a download that is cut off, altered, too long or cancelled leaves nothing", async () => {
  const cut = new AbortController();
  const stuck = new Readable({ read() {} });
  const fails = async (fetch: Fetch, message: string, signal?: AbortSignal) => {
    await expect(downloadRelease(release, { folder, fetch, ...(signal && { signal }) })).rejects.toThrow(
      message,
    );
    // The folder itself must remain: if it were gone, the left side would be `false` and not an
    // empty list.
    expect(existsSync(folder) && readdirSync(folder)).toEqual([]);
  };
  await fails(answering("new rel"), "incomplete");
  await fails(answering("old release!"), "checksum");
  await fails(answering(`${content}!`), "declared size");
  await fails(answering(content, { headers: { "content-length": "13" } }), "content length");
  setTimeout(() => cut.abort(new Error("cancelled")), 20);
  const stalls: Fetch = async (_, { signal }) => {
    // The body supplies nothing and would stay open. Destroying it with the signal's reason makes
    // the reader fail with "cancelled".
    signal?.addEventListener("abort", () => stuck.destroy(signal.reason));
    return { status: 200, headers: {}, body: stuck };
  };
  await fails(stalls, "cancelled", cut.signal);
});
