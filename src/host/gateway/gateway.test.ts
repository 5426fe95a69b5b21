/*
 * Pins down which addresses may receive credentials or the person, and which credential a settings
 * record then yields. The first groups call the URL checks directly; the later ones look at the
 * sign-in page, the request headers and the endpoint. The environment is stubbed anew before each
 * test and restored after it, so a test may stub a variable again for itself.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { brand } from "../../shared/brand/brand-record.ts";
import { authorizationPageFor } from "./authorization-page.ts";
import { apiKeyCredential, authHeaders, credentialFingerprint, credentialOf } from "./credential.ts";
import { endpointForSettings } from "./endpoint-rule.ts";
import { parseHttpAllowedOrigins, presentationUrl, safeBaseUrl, safeServiceUrl } from "./url-safety.ts";

beforeEach(() => {
  // The URL check reads this variable at each call, so stubbing it after the imports still works.
  // The one entry serves both tables below: port 8080 passes, 8081 and no port don't.
  vi.stubEnv("VORQ_HTTP_ALLOWED_ORIGINS", "http://intranet:8080");
  vi.stubEnv("VORQ_AUTHORIZATION_URL", "");
});
afterEach(() => vi.unstubAllEnvs());

describe("URLs that credentials may go to", () => {
  // The last address is exactly at the limit: 18 characters and 2030 letters make 2048.
  // “LOCALHOST.” passes because case and one final period don't count.
  test.each([
    "https://anywhere.example/a?b#c",
    "http://localhost:3000",
    "http://LOCALHOST.",
    "http://[::1]/",
    "http://127.255.0.9",
    "http://intranet:8080/path",
    `https://a.example/${"a".repeat(2030)}`,
  ])("%s", (url) => expect(safeServiceUrl(url)).not.toBeNull());

  test.each([
    "",
    "no url",
    "ftp://a.example",
    "https://name@a.example",
    "https://:password@a.example",
    "http://a.example",
    "http://intranet",
    "http://intranet:8081",
    "http://0.0.0.0",
    "http://[::]",
    "http://app.localhost",
    "http://127.0.0.1.a.example",
    `https://a.example/${"a".repeat(2031)}`,
  ])("not %s", (url) => expect(safeServiceUrl(url)).toBeNull());

  test("the base URL in one form, and the default one for none", () => {
    expect(safeBaseUrl(" https://A.example/llm//#top ")).toBe("https://a.example/llm");
    expect(safeBaseUrl("")).toBe(brand().gateway.url);
    expect(presentationUrl("https://a.example/device/?user_code=1#x")).toBe("https://a.example/device");
  });
});

describe("allowed plain-HTTP origins", () => {
  test("each once, in order", () => {
    expect(parseHttpAllowedOrigins("HTTP://b.example/, http://a.example:81,http://b.example")).toEqual([
      "http://b.example",
      "http://a.example:81",
    ]);
    expect(parseHttpAllowedOrigins(" ")).toEqual([]);
  });

  // A colon without a port must fail before parsing, which would drop it; port 99999 passes the
  // pattern and fails at parsing. The line break is looked for before trimming, which would hide
  // it.
  test.each([
    "https://a.example",
    "http://a.example/path",
    "http://a.example?q",
    "http://name@a.example",
    "http://*.a.example",
    "http://a.example:",
    "http://a.example:99999",
    "",
    "http://a.example\n",
  ])("%j names its position in the failure", (entry) => {
    expect(() => parseHttpAllowedOrigins(`http://ok.example,${entry}`)).toThrow(
      "VORQ_HTTP_ALLOWED_ORIGINS entry 2 must be an HTTP origin",
    );
  });
});

describe("the page of a device sign-in", () => {
  const device = {
    deviceCode: "d",
    userCode: "AB C",
    verificationUri: "https://g.example/device/",
    verificationUriComplete: "https://g.example/device?user_code=AB",
    expiresIn: 600,
    interval: 5,
  };

  test("is the gateway's own", () => {
    expect(authorizationPageFor(device)).toEqual({
      url: device.verificationUriComplete,
      displayUrl: "https://g.example/device",
    });
    // Both addresses count: here the complete one is still HTTPS, and below it is HTTPS but of
    // another origin.
    expect(authorizationPageFor({ ...device, verificationUri: "http://g.example" })).toBeNull();
    const elsewhere = "https://other.example/device?user_code=AB";
    expect(authorizationPageFor({ ...device, verificationUriComplete: elsewhere })).toBeNull();
  });

  test("or the one that is set, with one code and one client", () => {
    vi.stubEnv("VORQ_AUTHORIZATION_URL", "https://own.example/in?user_code=old&a=1&client_id=x&user_code=2");
    // Old values of both names go, `a` stays, and the space in “AB C” becomes a plus sign.
    expect(authorizationPageFor(device)).toEqual({
      url: "https://own.example/in?a=1&user_code=AB+C&client_id=vorq-code",
      displayUrl: "https://own.example/in",
    });
    expect(authorizationPageFor(device, "https://mine.example")?.displayUrl).toBe("https://mine.example");
    // An argument that can't be used gives no page at all, although the variable is still set
    // here.
    expect(authorizationPageFor(device, "http://mine.example")).toBeNull();
  });
});

describe("credentials", () => {
  test("the fingerprint knows neither the case nor the order of names", () => {
    expect(credentialFingerprint({ B: "2", a: "1" })).toBe(credentialFingerprint({ A: "1", b: "2" }));
    // SHA-256 of "authorization", a zero character and "Bearer key".
    expect(apiKeyCredential(" key ")?.fingerprint).toBe("b2d34ace86ec56f2");
    expect(apiKeyCredential("  ")).toBeNull();
  });

  test("a session's request carries no authorization of the caller's", () => {
    const headers = authHeaders(credentialOf({ Cookie: "s=1" }), {
      AUTHORIZATION: "Bearer mine",
      Cookie: "mine",
      Accept: "a",
    });
    expect(headers).toEqual({ accept: "a", cookie: "s=1" });
  });
});

describe("the endpoint of a settings record", () => {
  const settings = { baseUrl: "https://g.example/llm/", apiKey: "key", sessionCookieHeader: " s=1 " };

  test("a session goes before an API key", () => {
    const { baseUrl, credential } = endpointForSettings(settings);
    expect([baseUrl, credential?.headers]).toEqual(["https://g.example/llm", { cookie: "s=1" }]);
  });

  test("a session of another origin, or a URL that can't be used, leaves no credential", () => {
    // The API key in the record doesn't step in for the refused session.
    expect(
      endpointForSettings({ ...settings, sessionOrigin: "https://other.example" }).credential,
    ).toBeNull();
    // The key belongs to the address that was refused, so it must not go along to the default one.
    expect(endpointForSettings({ ...settings, baseUrl: "http://g.example" })).toEqual({
      baseUrl: brand().gateway.url,
      credential: null,
    });
  });
});
