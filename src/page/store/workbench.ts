import { type Signal, signal } from "@preact/signals";
import { createContext } from "preact";
import { useContext } from "preact/hooks";
import { notOfferedText } from "../../shared/shell-texts/not-offered.ts";
import type { ShellIntent } from "../../shared/shortcuts/shell-intent.ts";
import type { Host } from "../host/bridge.ts";
import { type Account, createAccount } from "./account.ts";
import type { Area, PanelArea } from "./area.ts";
import { type Conversation, createConversation } from "./conversation.ts";
import { createGo, type Go } from "./go.ts";
import type { Layout } from "./layout.ts";
import { createModels, type Models } from "./models.ts";
import { createProjects, type Projects } from "./projects.ts";
import { createSessions, type Sessions } from "./sessions.ts";
import { createSettings, type Settings } from "./settings.ts";

/** Everything that the page knows and can do; components get it with `useWorkbench`. */
export interface Workbench {
  readonly host: Host;
  readonly areas: readonly Area[];
  readonly layout: Layout;
  readonly settings: Settings;
  readonly account: Account;
  readonly models: Models;
  readonly projects: Projects;
  readonly sessions: Sessions;
  readonly conversation: Conversation;
  readonly go: Go;
  /** What went wrong, or what else the person should know, when no place of its own can tell it. */
  readonly notice: Signal<string | null>;
  /** The surface that stands open above the window, by its id. */
  readonly dialog: Signal<string | null>;
  /** False when there is nobody to carry it out. */
  carryOut(intent: ShellIntent): boolean;
}

export function createWorkbench(host: Host, areas: readonly Area[], layout: Layout): Workbench {
  const settings = createSettings(host);
  const models = createModels(host);
  const sessions = createSessions(host, layout);
  const projects = createProjects(host);
  const workbench: Workbench = {
    host,
    areas,
    layout,
    settings,
    models,
    projects,
    sessions,
    account: createAccount(host, settings, models),
    conversation: createConversation(host, sessions, settings, projects, (session, problem) => {
      const place = workbench.go.place.peek();
      if (place.tab !== "agent" || place.session !== session) workbench.notice.value = problem;
    }),
    go: createGo(host, sessions, layout),
    notice: signal(null),
    dialog: signal(null),
    carryOut(intent) {
      const handlers = areas.flatMap((area) =>
        area.kind === "commands" ? (area.intents[intent.kind] ?? []) : [],
      );
      // The kinds of intent and command are the same.
      for (const carryOut of handlers) carryOut(workbench, intent as never);
      return handlers.length > 0;
    },
  };
  host.onShellEvent((event) => {
    // The application menu also names what is still to come.
    if (event.kind === "intent" && !workbench.carryOut(event.intent)) {
      workbench.notice.value = notOfferedText();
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

/** The tabs that the side panel offers for the session in sight. */
export function panelsOf({ areas, go }: Workbench): PanelArea[] {
  const place = go.place.value;
  if (place.tab !== "agent" || place.session.id.value === null) return [];
  return areas.filter((area): area is PanelArea => area.kind === "panel" && area.offered(place.session));
}
