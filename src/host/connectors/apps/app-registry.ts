/*
 * Keeps the apps that tool results open, hands out views of them and passes a view's tool calls on
 * to the app's own server. Routes have to be added first; a fitting call result then becomes a
 * stored instance, a view of it gets its document through the sandbox, and a call from that view
 * reaches the route after consent. The instances share one byte budget and one count of pending
 * requests, and the oldest give way when room runs out. Because an app or view can vanish during
 * an await, both are looked up again afterwards.
 */
import { randomUUID } from "node:crypto";
import type { McpAppView, McpToolUi } from "../../../shared/connectors/connector-records.ts";
import { asArray, asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { McpAppInstance } from "../../../shared/timeline/timeline-item.ts";
import type { AppSandbox } from "./app-sandbox.ts";
import { isVisibleTo } from "./tool-metadata.ts";
import { type McpAppResource, validateMcpAppResource } from "./ui-resource.ts";

const MAX_INSTANCES = 128;
/**
 * Bounds the sum over all apps. An input and a result of full size take 4,456,448 bytes, so seven
 * such apps fit with 31,195,136 while their documents are unread, and an eighth pushes out the
 * oldest.
 */
const MAX_STORED_BYTES = 33_554_432;
const MAX_INPUT_BYTES = 262_144;
const MAX_RESULT_BYTES = 4_194_304;
const MAX_VIEWS = 8;
const MAX_PENDING = 32;
const MAX_INSTANCE_PENDING = 8;
/** How many requests in a row the person refuses a view before it is closed: it could ask again for ever. */
const MAX_REFUSED = 3;

/** A tool of a connected server. */
export interface McpAppRoute {
  serverId: string;
  toolName: string;
  /**
   * The key for calls of the model; calls from a view are looked up by `toolName` within the
   * server.
   */
  modelToolName: string;
  ui: McpToolUi | undefined;
  request(method: string, params: JsonRecord): Promise<unknown>;
}

/** A request of a view to call a tool. */
export interface McpAppToolCall {
  sessionId: string;
  serverId: string;
  toolName: string;
  modelToolName: string;
  input: JsonRecord;
  /** Aborted when the view is closed or the request has been given up. */
  signal: AbortSignal;
}

interface View {
  closing: AbortController;
  /**
   * Refusals since the last consent.
   */
  refused: number;
}

interface Instance {
  descriptor: McpAppInstance;
  sessionId: string;
  route: McpAppRoute;
  input: JsonRecord;
  result: JsonRecord;
  /**
   * Size of input and result, and of the document once it has been read. `#remove` gives back
   * exactly this amount.
   */
  bytes: number;
  pending: number;
  views: Map<string, View>;
  /** Read once for all views. */
  resource?: Promise<McpAppResource>;
}

/**
 * The apps that the tools of one child's connectors have opened, each with the call that it came from. A late answer
 * never brings back what was removed.
 */
export class McpApps {
  readonly #sandbox: AppSandbox;
  /** The oldest first. */
  readonly #instances = new Map<string, Instance>();
  readonly #modelRoutes = new Map<string, McpAppRoute>();
  readonly #serverRoutes = new Map<string, Map<string, McpAppRoute>>();
  /**
   * Equals the sum of `bytes` over `#instances`, so both have to change in the same step.
   */
  #storedBytes = 0;
  /**
   * Also counts requests of removed apps until they settle.
   */
  #pending = 0;
  #disposed = false;

  constructor(sandbox: AppSandbox) {
    this.#sandbox = sandbox;
  }

  /** All tools of one server, also those that only an app may call. */
  addServer(serverId: string, routes: readonly McpAppRoute[]): void {
    this.#serverRoutes.set(serverId, new Map(routes.map((route) => [route.toolName, route])));
    for (const route of routes) {
      if (isVisibleTo(route.ui, "model")) this.#modelRoutes.set(route.modelToolName, route);
    }
  }

  /** The app that the result of a call opens, if it is one. Never fails: the model has its result in any case. */
  createAppInstance(
    sessionId: string,
    modelToolName: string,
    input: unknown,
    result: unknown,
  ): McpAppInstance | undefined {
    const route = this.#modelRoutes.get(modelToolName);
    const resourceUri = route?.ui?.resourceUri;
    if (!route || !resourceUri || sessionId === "" || !asRecord(input) || !isToolResult(result))
      return undefined;
    try {
      const kept = { input: snapshot(input, MAX_INPUT_BYTES), result: snapshot(result, MAX_RESULT_BYTES) };
      const bytes = kept.input.bytes + kept.result.bytes;
      // Age is the order of creation, since a Map iterates by insertion; opening a view makes an
      // app no younger. Apps of other sessions can be evicted too.
      while (this.#instances.size >= MAX_INSTANCES || this.#storedBytes + bytes > MAX_STORED_BYTES) {
        const [oldest] = this.#instances.keys();
        if (oldest === undefined) return undefined;
        this.#remove(oldest);
      }
      const { serverId, toolName } = route;
      const descriptor = { instanceId: randomUUID(), serverId, toolName, resourceUri };
      this.#instances.set(descriptor.instanceId, {
        ...{ descriptor, sessionId, route, bytes, pending: 0, views: new Map() },
        input: kept.input.value as JsonRecord,
        result: kept.result.value as JsonRecord,
      });
      this.#storedBytes += bytes;
      // A copy, because `#ensureCurrent` relies on the id in the stored descriptor.
      return { ...descriptor };
    } catch {
      return undefined;
    }
  }

  /** Opens a view of the app and answers its document. */
  async readAppResource(sessionId: string, instanceId: string): Promise<McpAppView> {
    const instance = this.#owned(sessionId, instanceId);
    if (instance.views.size >= MAX_VIEWS) throw new Error("Too many open MCP app views");
    const viewId = randomUUID();
    // Entered before the first await, so that views opening at the same time count towards the
    // limit and can be closed while they load.
    instance.views.set(viewId, { closing: new AbortController(), refused: 0 });
    try {
      const resource = await this.#resource(instance);
      this.#view(instance, viewId);
      const address = await this.#sandbox.register(viewId, resource.html, resource.csp);
      // The view can be closed while the sandbox starts, and `register` then adds the document
      // after its release. This check fails in that case, and the catch below releases it again.
      this.#view(instance, viewId);
      const { input, result } = instance;
      // The caller gets a copy, so changes to it don't reach the stored input and result or the
      // resource shared with other views.
      const { value } = snapshot({ ...resource, input, result }, MAX_STORED_BYTES);
      return { ...(value as Omit<McpAppView, "viewId" | keyof typeof address>), ...address, viewId };
    } catch (error) {
      this.#closeView(instance, viewId);
      throw error;
    }
  }

  /** Calls a tool of the view's own server. `authorize` answers what the person says, or fails when they aren't asked. */
  async callAppTool(
    sessionId: string,
    instanceId: string,
    name: string,
    input: unknown,
    authorize: (call: McpAppToolCall) => Promise<boolean>,
    viewId: string,
    caller?: AbortSignal,
  ): Promise<JsonRecord> {
    const instance = this.#owned(sessionId, instanceId);
    const view = this.#view(instance, viewId);
    const closed = view.closing.signal;
    const signal = caller ? AbortSignal.any([closed, caller]) : closed;
    signal.throwIfAborted();
    const { serverId } = instance.descriptor;
    const route = this.#serverRoutes.get(serverId)?.get(name);
    if (!route || !isVisibleTo(route.ui, "app")) throw new Error("Tool is unavailable to this MCP app");
    if (!asRecord(input)) throw new Error("Invalid MCP app tool arguments");
    // Copied before the person is asked, so that later changes to the caller's object don't alter
    // what is sent.
    const sent = snapshot(input, MAX_INPUT_BYTES).value as JsonRecord;
    const ensureOpen = () => {
      signal.throwIfAborted();
      this.#view(instance, viewId);
    };
    // The slot is held while the person decides too: eight undecided requests block further ones
    // of this app.
    return this.#request(instance, async () => {
      const { modelToolName } = route;
      const call = { sessionId, serverId, toolName: name, modelToolName, input: sent, signal };
      const isAllowed = await authorize(call);
      // Comes before the count, so that an answer given for a closed view is neither counted nor
      // acted on.
      ensureOpen();
      // The answers no, no, yes, no, no, no give 1, 2, 0, 1, 2, 3, and the last one closes the
      // view. The count can't pass three, because the next answer fails in `ensureOpen`.
      view.refused = isAllowed ? 0 : view.refused + 1;
      if (view.refused === MAX_REFUSED) this.#closeView(instance, viewId);
      if (!isAllowed) throw appToolDenied();
      const result = await route.request("tools/call", { name, arguments: sent });
      // `request` gets no signal, so a call already sent runs on after a close and its answer is
      // dropped here.
      ensureOpen();
      if (!isToolResult(result)) throw new Error("Invalid MCP app tool result");
      return snapshot(result, MAX_RESULT_BYTES).value as JsonRecord;
    });
  }

  /** Closes one view; the app can be opened again. */
  disposeAppInstance(sessionId: string, instanceId: string, viewId: string): void {
    const instance = this.#owned(sessionId, instanceId);
    this.#view(instance, viewId);
    this.#closeView(instance, viewId);
  }

  disposeSession(sessionId: string): void {
    for (const [id, instance] of this.#instances) if (instance.sessionId === sessionId) this.#remove(id);
  }

  dispose(): void {
    this.#disposed = true;
    for (const id of [...this.#instances.keys()]) this.#remove(id);
    this.#modelRoutes.clear();
    this.#serverRoutes.clear();
  }

  async #resource(instance: Instance): Promise<McpAppResource> {
    // The promise itself is stored, so a view that comes during the read waits for the same one.
    // After a failure it is deleted before the waiting views see the error.
    instance.resource ??= this.#readResource(instance).catch((error) => {
      // The next view tries again.
      delete instance.resource;
      throw error;
    });
    return instance.resource;
  }

  async #readResource(instance: Instance): Promise<McpAppResource> {
    const { route, descriptor } = instance;
    const { resourceUri: uri, instanceId } = descriptor;
    const answer = await this.#request(instance, () => route.request("resources/read", { uri }));
    const resource = validateMcpAppResource(answer, uri);
    // An app removed during the read must not be charged any more: `#remove` has already given
    // back its bytes and won't do so again.
    this.#ensureCurrent(instance);
    const { bytes } = snapshot(resource, MAX_STORED_BYTES);
    while (this.#storedBytes + bytes > MAX_STORED_BYTES) {
      // Skips the app being read, which may itself be the oldest.
      const oldest = [...this.#instances.keys()].find((id) => id !== instanceId);
      if (oldest === undefined) throw new Error("MCP app resource exceeds the storage limit");
      this.#remove(oldest);
    }
    instance.bytes += bytes;
    this.#storedBytes += bytes;
    return resource;
  }

  /**
   * Unknown, removed and foreign apps give the same error, so it doesn't tell a session which ids
   * another one has.
   */
  #owned(sessionId: string, instanceId: string): Instance {
    const instance = this.#instances.get(instanceId);
    if (instance && !this.#disposed && instance.sessionId === sessionId) return instance;
    throw new Error("MCP app is unavailable in this session");
  }

  #ensureCurrent(instance: Instance): void {
    if (this.#instances.get(instance.descriptor.instanceId) === instance) return;
    throw new Error("MCP app view was disposed");
  }

  #view(instance: Instance, viewId: string): View {
    this.#ensureCurrent(instance);
    const view = instance.views.get(viewId);
    if (view) return view;
    throw new Error("MCP app view is unavailable");
  }

  /**
   * May run twice for one view. The second run aborts nothing but still releases a document
   * registered in between.
   */
  #closeView({ views }: Instance, viewId: string): void {
    views.get(viewId)?.closing.abort();
    views.delete(viewId);
    this.#sandbox.release(viewId);
  }

  #remove(instanceId: string): void {
    const instance = this.#instances.get(instanceId);
    if (!instance) return;
    // Leaves the map before its views close, since abort listeners run synchronously and should
    // find the app gone.
    this.#instances.delete(instanceId);
    this.#storedBytes -= instance.bytes;
    for (const viewId of [...instance.views.keys()]) this.#closeView(instance, viewId);
  }

  /**
   * Refuses instead of queueing. The slots are returned in `finally`, as failed requests would
   * otherwise use up both limits for good.
   */
  async #request<Answer>(instance: Instance, operation: () => Promise<Answer>): Promise<Answer> {
    if (this.#pending >= MAX_PENDING || instance.pending >= MAX_INSTANCE_PENDING) {
      throw new Error("Too many pending MCP app requests");
    }
    this.#pending += 1;
    instance.pending += 1;
    try {
      return await operation();
    } finally {
      this.#pending -= 1;
      instance.pending -= 1;
    }
  }
}

export const appToolDenied = () => new Error("MCP app tool permission was denied");

function isToolResult(result: unknown): result is JsonRecord {
  return asArray(asRecord(result)?.content)?.every((item) => asRecord(item) !== null) ?? false;
}

/** A copy of the value as JSON can hold it, and its size. */
function snapshot(value: unknown, limit: number): { value: unknown; bytes: number } {
  // Measured in UTF-8 bytes: {"a":"é"} has 9 characters but counts 10. `undefined` has no JSON
  // text, so `byteLength` throws on it.
  const text = JSON.stringify(value);
  const bytes = Buffer.byteLength(text);
  if (bytes > limit) throw new Error("MCP app data exceeds the size limit");
  return { value: JSON.parse(text), bytes };
}
