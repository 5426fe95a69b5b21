/*
 * Handles signing in to connectors, signing out and testing them. A login first makes sure that
 * the definition resolves, then lets signIns run prepareSignIn, which may switch a catalogue
 * service to its SSE address before the sign-in goes on. A test probes the server with the current
 * token, renews a refused token at most once, and translates the outcome into an authentication
 * state. Both paths share the status object, so what they store or change there also shows in the
 * settings.
 */
import { mcpCatalogEntry } from "../../../shared/connectors/catalogue.ts";
import type { McpAuthState, McpTestResult } from "../../../shared/connectors/connector-records.ts";
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import type { Requests } from "../../../shared/protocol/requests.ts";
import { asString } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { tokenRefusedMessage } from "../connector-status.ts";
import type { Connectors } from "../connectors.ts";
import type { SignInTarget } from "../oauth/sign-ins.ts";
import type { McpProbeResult } from "../probe/probe-client.ts";
import { missingVariables, probeManagedServer } from "../server-probing.ts";
import { type ManagedMcpServer, resolveManagedEntry } from "../servers/managed-servers.ts";
import { listCustomMcpServers, saveCustomMcpServer } from "../servers/server-registry.ts";
import { setMcpServerMeta } from "../servers/tools-cache.ts";
import { enabledInPlugin, resolvedUrl } from "./configuration-requests.ts";
import { serverName } from "./server-draft.ts";

/** Signing in to connectors, and trying them. */
export function signInRequests(connectors: Connectors): Requests {
  const { status, signIns } = connectors;
  return {
    async "mcp/login"({ name, reopen }) {
      const server = status.get(serverName(name));
      if (server.transport === "stdio") {
        throw new Error(t("Servidores stdio não usam conexão.", "stdio servers don't sign in."));
      }
      // Only an explicit true asks for a sign-in to be reopened. If there is none to reopen, a new
      // one is started below.
      const reopened = reopen === true ? await signIns.reopen(server.name) : undefined;
      if (reopened) return reopened;
      // Called for its error alone: missing variables are reported to this request before a
      // sign-in begins. prepareSignIn resolves the entry itself.
      resolvedEntry(server);
      return signIns.start(server.name, (signal) => prepareSignIn(connectors, server, signal));
    },
    "mcp/cancelLogin"({ name }) {
      // The name is checked but not looked up, so a sign-in can be cancelled even if its server is
      // no longer listed.
      signIns.cancel(serverName(name));
      return status.snapshot();
    },
    "mcp/logout"(params) {
      const { name } = status.get(serverName(params.name));
      // A pending sign-in is ended first, so that the grant is dropped with none still under way.
      signIns.cancel(name);
      return status.setAuthState(name, { state: "needs-login", dropCredential: true });
    },
    "mcp/test": ({ name }) => testServer(connectors, status.get(serverName(name))),
  };
}

function resolvedEntry(server: ManagedMcpServer): McpServerEntry {
  const { entry, missing, unresolved } = resolveManagedEntry(server);
  if (!unresolved) return entry;
  // Unresolved without missing names means that a value itself contains "${". The person has
  // nothing to fill in then, so the other message is used.
  if (missing.length === 0) throw new Error(missingVariables(missing));
  const names = missing.join(", ");
  throw new Error(
    t(
      `Informe as variáveis ${names} antes de conectar.`,
      `Provide the variables ${names} before connecting.`,
    ),
  );
}

/**
 * Finds out how to sign in. A service of the catalogue that no longer speaks the newer protocol is set to the older
 * one.
 */
async function prepareSignIn(
  { status }: Connectors,
  server: ManagedMcpServer,
  signal: AbortSignal,
): Promise<SignInTarget> {
  const entry = resolvedEntry(server);
  const { name, origin, sseUrl, transport, catalogId = "" } = server;
  // Only a custom server that uses http and has a known SSE address can be switched. The others go
  // on without the extra probe.
  if (origin.kind === "plugin" || sseUrl === undefined || transport !== "http") return { entry };
  const asked = await probeManagedServer(status, server, { signal });
  // A request for authorization also proves that the address speaks the newer protocol. The answer
  // is passed on, so that it is at hand for the sign-in.
  if (asked.ok || asked.authRequired) return { entry, asked };
  const stored = listCustomMcpServers().find((custom) => custom.name === name);
  // These two statuses say that the address or the method isn't offered. A timeout or a server
  // error says nothing about the protocol, so it must not change the stored entry.
  const isNotServed = asked.status === 404 || asked.status === 405;
  const url = sseFallbackUrl(asString(stored?.entry.url), mcpCatalogEntry(catalogId)?.url, sseUrl);
  if (!isNotServed || !stored || url === undefined) return { entry };
  // The other stored fields and the switch stay as they are; only the type and the address are
  // replaced.
  saveCustomMcpServer(name, { ...stored.entry, type: "sse", url }, undefined, stored.enabled);
  log("mcp", `${name}: streamable HTTP not served; using the SSE endpoint`);
  status.notify();
  // The server is fetched again, because the one passed in still describes the http address. The
  // failed answer is left out, since it belongs to that address.
  return { entry: resolvedEntry(status.get(name)) };
}

/**
 * The service's address for the older protocol; a server that was moved to another host of the service keeps that
 * host.
 */
export function sseFallbackUrl(
  storedUrl: string | null,
  catalogueUrl: string | undefined,
  catalogueSseUrl: string,
): string | undefined {
  if (storedUrl === null) return undefined;
  // An unchanged catalogue address maps directly to the catalogue's SSE address; only a differing
  // one is rebuilt below.
  if (storedUrl === catalogueUrl) return catalogueSseUrl;
  if (!URL.canParse(storedUrl) || !URL.canParse(catalogueSseUrl)) return undefined;
  const { pathname, search } = new URL(catalogueSseUrl);
  // Scheme, host and port come from the stored address, path and query from the catalogue. A
  // server on port 8443 with path /mcp and a catalogue path of /sse gives port 8443 with /sse.
  return new URL(storedUrl).origin + pathname + search;
}

async function testServer({ status, tokens }: Connectors, server: ManagedMcpServer): Promise<McpTestResult> {
  const { name, auth, origin, enabled } = server;
  // It may be off because its program, or the address that would get a key, is not allowed yet.
  if (origin.kind === "plugin" && !enabled) throw new Error(enabledInPlugin());
  const url = resolvedUrl(server);
  const probe = (token: string | undefined) =>
    probeManagedServer(status, server, token === undefined ? {} : { authorization: `Bearer ${token}` });
  const token = auth === "oauth" ? await tokens.tokenFor(name, url) : undefined;
  // One retry at most: it needs a refused token, a known address and a renewed token that differs
  // from the first. Otherwise the first result stands.
  let result = await probe(token);
  if (result.authRequired && token !== undefined && url !== undefined) {
    const renewed = await tokens.renew(name, token, url);
    if (renewed !== undefined && renewed !== token) result = await probe(renewed);
  }
  const { ok, tools, authRequired } = result;
  const authState = testedState(result, auth);
  // With keys in the headers there is no sign-in to offer, so the refusal is recorded as an error
  // of the connector.
  if (authRequired && auth === "headers") {
    status.setAuthState(name, { state: "error", error: tokenRefusedMessage() });
  } else {
    // A server that was thought to need no sign-in has asked for one. This is remembered before
    // the notification goes out.
    if (authRequired && auth === "none") setMcpServerMeta(name, { authRequired: true });
    status.notify();
  }
  // The probe's own message comes first; the general refusal text fills in only when the state is
  // an error without one.
  const error = result.error ?? (authState === "error" ? tokenRefusedMessage() : undefined);
  return { ok, tools, authState, ...(error !== undefined && { error }) };
}

/**
 * Maps a probe to the state shown. For a server with a sign-in, a failure that isn't about
 * authorization still gives "connected", because it doesn't show that the grant is bad; without a
 * sign-in the same failure is an error.
 */
function testedState({ ok, authRequired }: McpProbeResult, auth: ManagedMcpServer["auth"]): McpAuthState {
  if (ok) return auth === "oauth" ? "connected" : "not-required";
  if (authRequired) return auth === "headers" ? "error" : "needs-login";
  return auth === "oauth" ? "connected" : "error";
}
