import type { McpAppView } from "../../../shared/connectors/connector-records.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asNumber, asRecord, type JsonRecord, str } from "../../../shared/text/json-values.ts";

const PROTOCOL_VERSION = "2026-01-26";
const SANDBOX = "ui/notifications/sandbox-";
const METHOD_NOT_FOUND = -32_601;
const INTERNAL_ERROR = -32_603;

/** The page's functions for an app. */
interface AppHost {
  send(message: JsonRecord): void;
  callTool(callId: string, name: string, args: JsonRecord): Promise<JsonRecord>;
  cancelTool(callId: string): void;
  /** The app's environment: colours, language, size. */
  context(): JsonRecord;
  resize(height: number): void;
  /** Called when this browser can't isolate the view. */
  unavailable(): void;
  /** Called when the view was removed, since it said more than the window can take. */
  overloaded(): void;
}

/**
 * The page's side of the protocol with an app's view. The view gets its tool's arguments and result, and may call
 * tools; all other requests are refused.
 */
export function appDialogue(view: McpAppView, host: AppHost): (message: unknown) => void {
  const calls = new Map<unknown, string>();
  let hasBegun = false;
  const tell = (method: string, params: object) => host.send({ jsonrpc: "2.0", method, params });

  const callTool = async (id: unknown, params: JsonRecord): Promise<JsonRecord> => {
    const callId = crypto.randomUUID();
    calls.set(id, callId);
    try {
      return { result: await host.callTool(callId, str(params.name), asRecord(params.arguments) ?? {}) };
    } catch (error) {
      return { error: { code: INTERNAL_ERROR, message: errorMessage(error) } };
    } finally {
      calls.delete(id);
    }
  };
  const answer = async (id: unknown, method: string, params: JsonRecord): Promise<JsonRecord> => {
    switch (method) {
      case "ui/initialize":
        return {
          result: {
            protocolVersion: PROTOCOL_VERSION,
            hostInfo: { name: document.title, version: "1" },
            hostCapabilities: { serverTools: {} },
            hostContext: host.context(),
          },
        };
      case "ping":
        return { result: {} };
      case "tools/call":
        return callTool(id, params);
      default:
        return { error: { code: METHOD_NOT_FOUND, message: "This is not offered here." } };
    }
  };
  const hear = (method: string, params: JsonRecord) => {
    switch (method) {
      case `${SANDBOX}unavailable`:
        return host.unavailable();
      case `${SANDBOX}overloaded`:
        return host.overloaded();
      case `${SANDBOX}proxy-ready`:
        // The browser loads a frame anew when its place in the page changes.
        hasBegun = false;
        return tell(`${SANDBOX}resource-ready`, { html: view.html, csp: view.csp });
      case "ui/notifications/initialized":
        // The result may be large: a view that got it at each of its words would leave the window no time.
        if (hasBegun) return;
        hasBegun = true;
        tell("ui/notifications/tool-input", { arguments: view.input });
        return tell("ui/notifications/tool-result", view.result);
      case "ui/notifications/size-changed": {
        const height = asNumber(params.height);
        return height !== null && host.resize(height);
      }
      case "notifications/cancelled": {
        const callId = calls.get(params.requestId);
        return callId !== undefined && host.cancelTool(callId);
      }
    }
  };
  return (value) => {
    const message = asRecord(value);
    if (message?.jsonrpc !== "2.0" || typeof message.method !== "string") return;
    const { id, method } = message;
    const params = asRecord(message.params) ?? {};
    if (id === undefined) hear(method, params);
    else void answer(id, method, params).then((outcome) => host.send({ jsonrpc: "2.0", id, ...outcome }));
  };
}
