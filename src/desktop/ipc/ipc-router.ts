import type { DesktopAuthSession } from "../../host/account/desktop-auth-session.ts";
import type { Bridge } from "../../host/bridge/bridge.ts";
import { notOffered } from "../../host/bridge/not-offered.ts";
import { log } from "../../host/diagnostics/log.ts";
import { withSessionNames } from "../../host/sessions/session-names.ts";
import { getDesktopSettings, publicDesktopSettings } from "../../host/settings/desktop-settings.ts";
import type { SessionMeta } from "../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import {
  APP_CHANNEL,
  BOOTSTRAP_CHANNEL,
  type DesktopBootstrap,
  type IpcReply,
  PUSH_ACK_CHANNEL,
  PUSH_CHANNEL,
  PUSH_READY_CHANNEL,
  REQUEST_CHANNEL,
  SHELL_CHANNEL,
} from "../../shared/protocol/ipc-protocol.ts";
import { isAppMethod, isRequestMethod } from "../../shared/protocol/method-tables.ts";
import type { ShellEvent } from "../../shared/protocol/shell-protocol.ts";
import { IDLE_UPDATE_STATE, type UpdateState } from "../../shared/protocol/updates.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asArray, asRecord, asString, str } from "../../shared/text/json-values.ts";
import type { Page, Remove, Sender, Shell, ShellWindow } from "../../shell/contract.ts";
import { prepareProjectlessStart } from "./folderless-sessions.ts";
import { PushDelivery, type PushTarget } from "./push-delivery.ts";
import { handleShellRequest, readPullRequestNotice, type ShellSurface } from "./shell-requests.ts";

/** The parts of the application that answer page requests. What a version does not have is absent. */
export interface IpcServices {
  shell: Shell;
  bridge: Pick<Bridge, "handle" | "releaseMcpAppViews" | "sessionsChanged">;
  auth: Pick<DesktopAuthSession, "snapshot" | "onChange">;
  surface: ShellSurface & {
    rebuildMenu(): void;
    /** The session was deleted: nothing announces it any more. */
    forget(sessionId: string): void;
  };
  menus: {
    /** Answers the id of the picked item, or null. */
    showContextMenu(window: ShellWindow, params: unknown): Promise<string | null>;
    showApplicationMenu(window: ShellWindow, params: unknown): void;
  };
  titleBar: Pick<DesktopBootstrap, "insetTitleBar" | "customTitleBar">;
  practice?: DesktopBootstrap["practice"];
  /** Carries out every app request that the router does not answer itself. */
  handleAppRequest(method: string, params: unknown): unknown;
  onSettingsSaved?(): void;
  updates?: {
    snapshot(): UpdateState;
    install(): UpdateState;
    onChange(listener: (state: UpdateState) => void): Remove;
  };
  scheduler?: { cancelSession(sessionId: string): Promise<boolean> };
}

export interface IpcRouter {
  /** Settles when every window has taken the push, or can't. */
  broadcast(push: BridgePush): Promise<void>;
  broadcastShell(event: ShellEvent): void;
  dispose(): void;
}

/** The host's end of every conversation with a page but those of terminals and browser tabs. */
export function createIpcRouter(services: IpcServices): IpcRouter {
  const { shell, bridge, auth, surface } = services;
  const readyPages = new WeakSet<Page>();
  const appViewPages = new WeakSet<Page>();
  const targetOf = (window: ShellWindow) => pushTarget(window, readyPages);
  const delivery = new PushDelivery<Page>(() => shell.windows().map(targetOf));

  const applyTheme = () => {
    shell.theme.source = getDesktopSettings().theme;
  };
  const broadcastShell = (event: ShellEvent) => {
    if (event.kind === "activated") applyTheme();
    for (const window of shell.windows()) window.page.send(SHELL_CHANNEL, event);
  };

  /** An app's view lives no longer than the document that opened it. */
  const watchAppViews = (page: Page) => {
    if (appViewPages.has(page)) return;
    appViewPages.add(page);
    const release = () => bridge.releaseMcpAppViews(page);
    page.on("destroyed", release);
    page.on("rendererGone", release);
    page.on("navigationStart", ({ mainFrame, sameDocument }) => {
      if (mainFrame && !sameDocument) release();
    });
  };

  const handleRequest = async (from: Sender, method: string, raw: unknown) => {
    if (method.startsWith("mcpApp/")) {
      assertMainFrame(shell, from, "MCP App requests require the application main frame.");
      if (method === "mcpApp/read") watchAppViews(from.page);
    }
    const params = method === "agent/start" ? prepareProjectlessStart(raw) : raw;
    const sessionId = str(asRecord(params)?.sessionId);
    const endsSession = method === "agent/cancel" || method === "sessions/delete";
    const cancelledRun = endsSession && (await services.scheduler?.cancelSession(sessionId)) === true;
    if (cancelledRun && method === "agent/cancel") return {};
    const result = await bridge.handle(method, params, from.page);
    if (method === "sessions/delete") surface.forget(sessionId);
    return method === "sessions/list" ? withNames(result) : result;
  };

  const handleApp = async (from: Sender, method: string, params: unknown) => {
    if (method.startsWith("app/remote/") || method.startsWith("app/documents/")) {
      assertMainFrame(shell, from, "Workspace requests require the application main frame.");
    }
    if (method.startsWith("app/shell/")) return handleShellRequest(surface, method, params, from.page);
    const window = shell.windowOf(from.page);
    switch (method) {
      case "app/documents/sandbox":
      case "app/documents/release":
        return notOffered();
      case "app/updates/state":
        return services.updates?.snapshot() ?? IDLE_UPDATE_STATE;
      case "app/updates/install":
        return services.updates?.install() ?? IDLE_UPDATE_STATE;
      case "app/menu/show":
        return { id: window ? await services.menus.showContextMenu(window, params) : null };
      case "app/chrome/menu":
        if (window) services.menus.showApplicationMenu(window, params);
        return {};
      case "app/chrome/leaveFullScreen":
        window?.leaveFullScreen();
        return {};
      case "app/github/notify": {
        const notice = readPullRequestNotice(params);
        if (notice) surface.notifyPullRequest(notice);
        return {};
      }
      default:
    }
    const result = await services.handleAppRequest(method, params);
    if (method === "app/settings/save") {
      applyTheme();
      surface.rebuildMenu();
      try {
        services.onSettingsSaved?.();
      } catch (error) {
        log("settings", "after a save:", errorMessage(error));
      }
    }
    if (method === "app/sessions/rename" || method === "app/sandbox/create") bridge.sessionsChanged();
    return result;
  };

  applyTheme();
  const removers: Remove[] = [
    shell.channels.listen(PUSH_ACK_CHANNEL, ({ page }, deliveryId) => delivery.acknowledge(page, deliveryId)),
    shell.channels.listen(PUSH_READY_CHANNEL, ({ page }) => {
      const window = shell.windowOf(page);
      if (!window || window.destroyed) return;
      readyPages.add(page);
      delivery.register(targetOf(window));
      delivery.recover(page);
    }),
    shell.channels.handle(REQUEST_CHANNEL, (from, value) =>
      reply(from, value, isRequestMethod, handleRequest),
    ),
    shell.channels.handle(APP_CHANNEL, (from, value) => reply(from, value, isAppMethod, handleApp)),
    shell.channels.answer(
      BOOTSTRAP_CHANNEL,
      (): DesktopBootstrap => ({
        settings: publicDesktopSettings(getDesktopSettings()),
        auth: auth.snapshot(),
        platform: platformName(process.platform),
        systemDark: shell.theme.dark,
        ...services.titleBar,
        version: shell.version,
        ...(services.practice && { practice: services.practice }),
      }),
    ),
    auth.onChange((state) => {
      surface.rebuildMenu();
      broadcastShell({ kind: "auth", state });
    }),
    services.updates?.onChange((state) => broadcastShell({ kind: "update", state })) ?? (() => {}),
    shell.theme.onChange((systemDark) => broadcastShell({ kind: "system-theme", systemDark })),
  ];

  return {
    broadcast: (push) => delivery.broadcast(push),
    broadcastShell,
    dispose() {
      for (const remove of removers) remove();
      delivery.dispose();
    },
  };
}

async function reply(
  from: Sender,
  raw: unknown,
  isKnown: (method: unknown) => boolean,
  carryOut: (from: Sender, method: string, params: unknown) => Promise<unknown>,
): Promise<IpcReply> {
  const request = asRecord(raw);
  const id = typeof request?.id === "number" ? request.id : -1;
  if (!request || !Number.isSafeInteger(request.id) || !isKnown(request.method)) {
    return { id, ok: false, error: "Invalid request." };
  }
  try {
    return { id, ok: true, result: await carryOut(from, request.method as string, request.params) };
  } catch (error) {
    return { id, ok: false, error: errorMessage(error) };
  }
}

function pushTarget(window: ShellWindow, readyPages: WeakSet<Page>): PushTarget<Page> {
  const { page } = window;
  return {
    key: page,
    available: () => readyPages.has(page) && !window.destroyed && !page.destroyed,
    send: (envelope) => page.send(PUSH_CHANNEL, envelope),
    watch(unavailable, available) {
      const gone = (permanent: boolean) => () => {
        readyPages.delete(page);
        unavailable(permanent);
      };
      const removers = [
        window.on("closed", gone(true)),
        page.on("destroyed", gone(true)),
        page.on("rendererGone", gone(false)),
        page.on("navigationStart", ({ mainFrame, sameDocument }) => {
          if (mainFrame && !sameDocument) gone(false)();
        }),
        page.on("unresponsive", () => unavailable(false)),
        page.on("responsive", () => {
          available();
          // Nothing was kept for it meanwhile: it reads again, as after an absence.
          page.send(SHELL_CHANNEL, { kind: "activated" } satisfies ShellEvent);
        }),
      ];
      return () => {
        for (const remove of removers) remove();
      };
    },
  };
}

function assertMainFrame(shell: Shell, from: Sender, message: string): void {
  if (!from.mainFrame || !shell.windowOf(from.page)) throw new Error(message);
}

function withNames(result: unknown): unknown {
  const sessions = asArray(asRecord(result)?.sessions);
  const named = sessions?.every((session) => asString(asRecord(session)?.id));
  return named ? { ...asRecord(result), sessions: withSessionNames(sessions as SessionMeta[]) } : result;
}

function platformName(platform: string): DesktopBootstrap["platform"] {
  return platform === "darwin" || platform === "win32" ? platform : "linux";
}
