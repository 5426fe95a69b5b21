import type { Signal } from "@preact/signals";
import type { ComponentType } from "preact";
import type { Place } from "../../shared/places/place.ts";
import type { SessionMeta } from "../../shared/protocol/agent-events.ts";
import type { ShellIntent, Tab } from "../../shared/shortcuts/shell-intent.ts";
import type { IconName } from "../ui/icons.tsx";
import type { Session } from "./session/session.ts";
import type { ToolItem } from "./session/turn.ts";
import type { Workbench } from "./workbench.ts";

type Loaded<Props> = () => Promise<{ default: ComponentType<Props> }>;

/** One of the four tabs. If it has no sidebar of its own, the sessions stay visible. */
export interface MainArea {
  kind: "main";
  tab: Tab;
  sidebar?: ComponentType;
  main: ComponentType;
}

/** A tab in the side panel, for the focused session. */
export interface PanelArea {
  kind: "panel";
  id: string;
  icon: IconName;
  title: () => string;
  offered: (session: Session) => boolean;
  load: Loaded<{ session: Session }>;
}

/** The content of certain tools' steps, where text is not enough. */
export interface StepArea {
  kind: "step";
  shows: (item: ToolItem) => boolean;
  load: Loaded<{ session: Session; item: ToolItem }>;
}

/** An element above the whole window, shown while the workbench's `dialog` names it. */
export interface SurfaceArea {
  kind: "surface";
  id: string;
  /** Always loaded, since text typed right after its key combination has to arrive in it. */
  surface: ComponentType<{ close: () => void }>;
}

/** A button in every console. */
interface ConsoleArea {
  kind: "console";
  id: string;
  /**
   * `writer` is the session or chat that has the unsent text. `append` adds to that text, even if the console is no
   * longer on the screen.
   */
  tool: ComponentType<{ writer: object; append: (words: string) => void }>;
}

export interface SettingsArea {
  kind: "settings";
  id: string;
  group: "app" | "account" | "agent" | "connections";
  title: () => string;
  /** Other words by which it can be found. */
  keywords?: string;
  /** The page renders its own title, because it has more at the top, or pages inside it. */
  drawsTitle?: true;
  load: Loaded<Record<string, never>>;
}

/** Places on other machines where a new session can begin. */
interface PlaceArea {
  kind: "place";
  id: string;
  /** Its rows in the list of places, as far as they are known. */
  places: (workbench: Workbench) => readonly Place[];
  /** Reads the places again; called when the list is shown. */
  read?: (workbench: Workbench) => Promise<unknown>;
  /** Further choices, shown below the list while one of its places is selected. */
  choice?: ComponentType<{ session: Session }>;
  /** A note about a place, shown above the console of its sessions. */
  note?: ComponentType<{ session: Session }>;
  /** A button below the list for adding a place, and the form that replaces the list. */
  way?: {
    label: () => string;
    isOpen: (workbench: Workbench) => Signal<boolean>;
    view: ComponentType<{ session: Session }>;
  };
  /**
   * Prepares the place after a request was sent and before the agent gets it. At the first request it may set the
   * session's id (`sessions.name`) if the session exists from then on, and add steps to the turn. When it fails or is
   * stopped, the person gets the text back.
   */
  prepare?: (workbench: Workbench, session: Session, stopped: AbortSignal) => Promise<unknown>;
  /** The consequences of deleting the session, if its files don't simply stay. */
  deletion?: (workbench: Workbench, session: SessionMeta) => string | undefined;
}

type IntentOf<K extends ShellIntent["kind"]> = Extract<ShellIntent, { kind: K }>;

/** Commands that menus, keys or the host can call. */
interface Commands {
  kind: "commands";
  intents: { [K in ShellIntent["kind"]]?: (workbench: Workbench, intent: IntentOf<K>) => void };
}

export type Area =
  MainArea | PanelArea | StepArea | SurfaceArea | ConsoleArea | SettingsArea | PlaceArea | Commands;

export const mainArea = (area: Omit<MainArea, "kind">): MainArea => ({ kind: "main", ...area });
export const panelArea = (area: Omit<PanelArea, "kind">): PanelArea => ({ kind: "panel", ...area });
export const stepArea = (area: Omit<StepArea, "kind">): StepArea => ({ kind: "step", ...area });
export const surfaceArea = (area: Omit<SurfaceArea, "kind">): SurfaceArea => ({ kind: "surface", ...area });
export const consoleArea = (area: Omit<ConsoleArea, "kind">): ConsoleArea => ({ kind: "console", ...area });
export const settingsArea = (area: Omit<SettingsArea, "kind">): SettingsArea => ({
  kind: "settings",
  ...area,
});
export const placeArea = (area: Omit<PlaceArea, "kind">): PlaceArea => ({ kind: "place", ...area });
export const commands = (intents: Commands["intents"]): Commands => ({ kind: "commands", intents });
