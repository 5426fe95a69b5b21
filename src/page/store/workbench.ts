import { type Signal, signal } from "@preact/signals";
import { createContext } from "preact";
import { useContext } from "preact/hooks";
import { notOfferedText } from "../../shared/activity-texts/not-offered.ts";
import type { ShellIntent } from "../../shared/shortcuts/shell-intent.ts";
import { SHELL_BINDINGS, type ShellBinding } from "../../shared/shortcuts/shortcuts.ts";
import type { Host } from "../host/bridge.ts";
import { type Account, createAccount } from "./account/account.ts";
import { type Budget, createBudget } from "./account/budget.ts";
import { createModels, type Models } from "./account/models.ts";
import { createSettings, type Settings } from "./account/settings.ts";
import type { Area, PanelArea } from "./area.ts";
import { type Chats, createChats } from "./chats/chats.ts";
import { type Conversation, createConversation } from "./conversation/conversation.ts";
import { tellFailure } from "./conversation/failure.ts";
import type { Layout } from "./kept/layout.ts";
import { createProjects, type Projects } from "./places/projects.ts";
import { createRemoteHosts, type RemoteHosts } from "./places/remote-hosts.ts";
import type { Session } from "./session/session.ts";
import { createSessions, type Sessions } from "./sessions/sessions.ts";
import { showAgentPanels } from "./window/agent-panels.ts";
import { tellBriefly } from "./window/brief-notice.ts";
import { createGo, type Go } from "./window/go.ts";
import { createPanes, type Panes } from "./window/panes.ts";

/** The page's whole state and all its actions; components get it with `useWorkbench`. */
export interface Workbench {
  readonly host: Host;
  readonly areas: readonly Area[];
  readonly layout: Layout;
  readonly settings: Settings;
  readonly account: Account;
  readonly budget: Budget;
  readonly models: Models;
  readonly projects: Projects;
  readonly hosts: RemoteHosts;
  readonly sessions: Sessions;
  readonly conversation: Conversation;
  readonly chats: Chats;
  readonly panes: Panes;
  readonly go: Go;
  /** An error or other message that has no place of its own. */
  readonly notice: Signal<string | null>;
  /** The id of the surface that is open above the window. */
  readonly dialog: Signal<string | null>;
  /** Carries out an intent; false when no area handles it. */
  carryOut(intent: ShellIntent): boolean;
}

export function createWorkbench(host: Host, areas: readonly Area[], layout: Layout): Workbench {
  const settings = createSettings(host);
  const models = createModels(host);
  const sessions = createSessions(host, layout);
  const projects = createProjects(host);
  const panes = createPanes(sessions, layout, settings);
  const places = {
    async settle(session: Session, stopped: AbortSignal) {
      if (session.id.peek() === null) await projects.settle(session);
      await placeAreaOf(workbench, session.folder.peek())?.prepare?.(workbench, session, stopped);
    },
  };
  const workbench: Workbench = {
    host,
    areas,
    layout,
    settings,
    budget: createBudget(host),
    models,
    projects,
    hosts: createRemoteHosts(host),
    sessions,
    account: createAccount(host, settings, models),
    conversation: createConversation(host, sessions, settings, places, (session, problem) =>
      tellFailure(workbench, session, problem),
    ),
    chats: createChats(host, layout),
    panes,
    go: createGo(host, sessions, panes),
    notice: signal(null),
    dialog: signal(null),
    carryOut(intent) {
      // Closes the palette, which would cover the result and keep the focus.
      if (intent.kind !== "palette") workbench.dialog.value = null;
      const handlers = areas.flatMap((area) =>
        area.kind === "commands" ? (area.intents[intent.kind] ?? []) : [],
      );
      // The types match, since each kind of intent is handled by commands of the same kind.
      for (const carryOut of handlers) carryOut(workbench, intent as never);
      return handlers.length > 0;
    },
  };
  sessions.onGone(panes.close);
  showAgentPanels(workbench);
  host.onShellEvent((event) => {
    // The application menu also lists commands of missing areas.
    if (event.kind === "intent" && !workbench.carryOut(event.intent)) {
      tellBriefly(workbench, notOfferedText());
    }
  });
  return workbench;
}

export const WorkbenchContext = createContext<Workbench | null>(null);

export function useWorkbench(): Workbench {
  const workbench = useContext(WorkbenchContext);
  if (!workbench) throw new Error("A component was drawn outside the workbench.");
  return workbench;
}

/** The key combinations that work, without those of missing areas. */
export function offeredBindings({ areas }: Workbench): ShellBinding[] {
  return SHELL_BINDINGS.filter(({ intent }) =>
    intent.kind === "tab"
      ? areas.some((area) => area.kind === "main" && area.tab === intent.tab)
      : areas.some((area) => area.kind === "commands" && area.intents[intent.kind]),
  );
}

/** The side panel's tabs for the visible session. */
export function panelsOf({ areas, go }: Workbench): PanelArea[] {
  const place = go.place.value;
  if (place.tab !== "agent" || place.session.id.value === null) return [];
  return areas.filter((area): area is PanelArea => area.kind === "panel" && area.offered(place.session));
}

export const placeAreas = ({ areas }: Workbench) => areas.filter((area) => area.kind === "place");

/** The area for the folder's machine; undefined for folders on this one. */
export const placeAreaOf = (workbench: Workbench, folder: string) =>
  placeAreas(workbench).find((area) => area.places(workbench).some((place) => place.folder === folder));

export const consoleToolsOf = ({ areas }: Workbench) => areas.filter((area) => area.kind === "console");
