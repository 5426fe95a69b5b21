/*
 * Passes the page's requests on to the apps object that belongs to the session's child. Reading
 * and calling go through `appSession`, which throws unless the session is open and its child has
 * apps; disposing looks the child up by itself.
 */
import { t } from "../../../shared/language/ui-language.ts";
import type { ConnectorApps } from "../../runners/session-runner.ts";
import { authorizeAppTool } from "../cards/app-approvals.ts";
import type { ChildConnectors } from "../state/child-registry.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";

/** What the page does with the apps that a session's connectors have opened. Never starts a child. */
export function connectorApps(engine: Engine): ConnectorApps {
  return {
    // Being `async`, it turns a throw from `appSession` into a rejected promise.
    read: async (sessionId, instanceId) =>
      appSession(engine, sessionId).apps.readAppResource(sessionId, instanceId),
    async callTool(sessionId, instanceId, name, input, viewId, signal) {
      const { session, apps } = appSession(engine, sessionId);
      // The approval is bound to the session found just now, the same one whose apps run the tool.
      const authorize = authorizeAppTool(engine, session);
      return apps.callAppTool(sessionId, instanceId, name, input, authorize, viewId, signal);
    },
    // Doesn't use `appSession`: for a session or child that is gone this does nothing, where the
    // other two would fail.
    dispose(sessionId, instanceId, viewId) {
      const session = engine.table.current(sessionId);
      const apps = session && engine.children.of(session.child)?.connectors?.apps;
      apps?.disposeAppInstance(sessionId, instanceId, viewId);
    },
  };
}

/** The session whose apps may be used; fails when it is no longer live. */
function appSession(
  { authority, table, registry, children }: Engine,
  sessionId: string,
): { session: LiveSession; apps: NonNullable<ChildConnectors["apps"]> } {
  const session = table.running(sessionId);
  // A session can still be in the table while it is being closed or after its entry has left the
  // registry, so finding it there isn't enough.
  const isOpen = !authority.disposed && !authority.isClosing(sessionId) && registry.getEntry(sessionId);
  const apps = session && children.of(session.child)?.connectors?.apps;
  if (isOpen && apps) return { session, apps };
  throw new Error(
    t(
      "Este aplicativo não está mais disponível nesta sessão.",
      "This app is no longer available in this session.",
    ),
  );
}
