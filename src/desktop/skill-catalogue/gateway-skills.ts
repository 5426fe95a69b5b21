import { authHeaders } from "../../host/gateway/credential.ts";
import { expectationOf } from "../../host/gateway/endpoint-rule.ts";
import { GatewayError } from "../../host/gateway/gateway-error.ts";
import { boundedFetch } from "../../host/http/bounded-fetch.ts";
import { noteUnauthorized } from "../../host/settings/credential-provider.ts";
import { desktopGatewayEndpoint } from "../../host/settings/desktop-credentials.ts";
import { getDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { bundleTooLarge } from "./zip-files.ts";

const PAGE_SIZE = 100;
const MAX_PAGES = 10;
const MAX_BUNDLE_BYTES = 20 * 1024 * 1024;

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
  const client = new ClientSDK({ httpClient, serverURL: gatewayRoot(baseUrl) });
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
    bundle: async (skillId) => readBundle(await answerOf(content.llmSkillsContent(client, { skillId }))),
  };
}

/** The client's own messages are meant for programmers. */
function failed(error: unknown): never {
  const { name, statusCode } = error as { name?: string; statusCode?: number };
  if (statusCode !== undefined) {
    throw new GatewayError({ kind: "http", status: statusCode, message: "" }, error);
  }
  if (name === "ConnectionError") throw new GatewayError({ kind: "unreachable" }, error);
  if (name === "RequestTimeoutError") throw new GatewayError({ kind: "timeout" }, error);
  throw error;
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
  // Leaving the loop ends the download.
  for await (const chunk of stream as unknown as AsyncIterable<Uint8Array>) {
    size += chunk.length;
    if (size > MAX_BUNDLE_BYTES) throw bundleTooLarge();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
