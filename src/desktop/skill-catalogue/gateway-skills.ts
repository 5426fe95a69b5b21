import { connectionFailed } from "../../host/gateway/ask-gateway.ts";
import { authHeaders } from "../../host/gateway/credential.ts";
import { expectationOf } from "../../host/gateway/endpoint-rule.ts";
import { GatewayError, gatewayMessages } from "../../host/gateway/gateway-error.ts";
import { boundedFetch } from "../../host/http/bounded-fetch.ts";
import { noteUnauthorized } from "../../host/settings/credential-provider.ts";
import { desktopGatewayEndpoint } from "../../host/settings/desktop-credentials.ts";
import { getDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { bundleTooLarge } from "./zip-files.ts";

const PAGE_SIZE = 100;
const MAX_PAGES = 10;
const MAX_BUNDLE_BYTES = 20 * 1024 * 1024;
const ANSWER_MS = 15_000;
const BUNDLE_MS = 120_000;

interface OfferedSkill {
  name: string;
  description: string;
}

/** The skills that the gateway keeps, asked for with the credential of the moment. */
export interface GatewaySkills {
  /** The account's own, newest first. */
  custom(): Promise<(OfferedSkill & { id: string })[]>;
  preconfigured(): Promise<OfferedSkill[]>;
  nameOf(id: string): Promise<string>;
  /** The skill's files, as an archive. */
  bundle(id: string): Promise<Buffer>;
}

export async function gatewaySkills(): Promise<GatewaySkills> {
  // Loaded late, since few sessions open the catalogue.
  const [{ HTTPClient }, { ClientSDK }, { unwrapAsync }, list, listPreconfigured, get, content] =
    await Promise.all([
      import("gateway-client/lib/http"),
      import("gateway-client/lib/client"),
      import("gateway-client/lib/result"),
      import("gateway-client/funcs/llmSkillsList"),
      import("gateway-client/funcs/llmSkillsListPreconfigured"),
      import("gateway-client/funcs/llmSkillsGet"),
      import("gateway-client/funcs/llmSkillsContent"),
    ]);
  const endpoint = desktopGatewayEndpoint(getDesktopSettings());
  const { baseUrl, credential } = endpoint;
  const httpClient = new HTTPClient({ fetcher: boundedFetch });
  if (credential) {
    httpClient.addHook("beforeRequest", ({ headers }) => {
      for (const [name, value] of Object.entries(authHeaders(credential))) headers.set(name, value);
    });
    httpClient.addHook("response", ({ status }) => {
      if (status === 401) noteUnauthorized(expectationOf(endpoint));
    });
  }
  const answerOf: typeof unwrapAsync = (asked) => unwrapAsync(asked).catch(failed);
  const client = new ClientSDK({ httpClient, serverURL: gatewayRoot(baseUrl), timeoutMs: ANSWER_MS });
  return {
    async custom() {
      const skills: (OfferedSkill & { id: string })[] = [];
      let after: string | undefined;
      for (let page = 0; page < MAX_PAGES; page++) {
        const request = { limit: PAGE_SIZE, order: "desc" as const, ...(after && { after }) };
        const { data, hasMore, lastId } = await answerOf(list.llmSkillsList(client, request));
        skills.push(...data.map(({ id, name, description }) => ({ id, name, description })));
        if (!hasMore || !lastId) break;
        after = lastId;
      }
      return skills;
    },
    preconfigured: async () =>
      (await answerOf(listPreconfigured.llmSkillsListPreconfigured(client, {}))).data,
    nameOf: async (skillId) => (await answerOf(get.llmSkillsGet(client, { skillId }))).name,
    async bundle(skillId) {
      const asked = content.llmSkillsContent(client, { skillId }, { timeoutMs: BUNDLE_MS });
      return readBundle(await answerOf(asked));
    },
  };
}

/** The client's own messages are meant for programmers. */
function failed(error: unknown): never {
  const { cause, statusCode = 200 } = error as { cause?: { code?: unknown }; statusCode?: number };
  // Only errors of the connection have a code, such as that of a certificate which isn't trusted.
  if (cause?.code !== undefined) connectionFailed(cause);
  // Any other answer is none of a gateway, like the page on which one signs in to a network.
  const message = statusCode >= 400 ? "" : gatewayMessages.invalidResponse();
  throw new GatewayError({ kind: "http", status: statusCode, message }, error);
}

/** The gateway's root: the skills' paths begin there, not below the models' path. */
function gatewayRoot(baseUrl: string): string {
  const url = new URL(baseUrl);
  url.pathname = url.pathname.replace(/\/api\/v1\/llm\/?$/, "") || "/";
  url.search = "";
  url.hash = "";
  return url.href.replace(/\/$/, "");
}

async function readBundle(stream: ReadableStream<Uint8Array>): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const chunk of stream as unknown as AsyncIterable<Uint8Array>) {
      size += chunk.length;
      // Leaving the loop ends the download.
      if (size > MAX_BUNDLE_BYTES) break;
      chunks.push(chunk);
    }
  } catch (error) {
    connectionFailed(error);
  }
  if (size > MAX_BUNDLE_BYTES) throw bundleTooLarge();
  return Buffer.concat(chunks);
}
