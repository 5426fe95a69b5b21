import type { Signal } from "@preact/signals";
import type { ComponentType } from "preact";
import type { Place } from "../../shared/places/place.ts";
import type { ShellIntent, Tab } from "../../shared/shortcuts/shell-intent.ts";
import type { IconName } from "../ui/icons.tsx";
import type { Session } from "./session/session.ts";
import type { ToolItem } from "./session/turn.ts";
import type { Workbench } from "./workbench.ts";

type Loaded<Props> = () => Promise<{ default: ComponentType<Props> }>;

/** One of the four tabs. Without a sidebar of its own the sessions stay in sight. */
export interface MainArea {
  kind: "main";
  tab: Tab;
  sidebar?: ComponentType;
  main: ComponentType;
}

/** A tab of the side panel, for the session in focus. */
export interface PanelArea {
  kind: "panel";
  id: string;
  icon: IconName;
  title: () => string;
  offered: (session: Session) => boolean;
  load: Loaded<{ session: Session }>;
}

/** How the inside of some tools' steps looks, where text is not enough. */
export interface StepArea {
  kind: "step";
  shows: (item: ToolItem) => boolean;
  load: Loaded<{ session: Session; item: ToolItem }>;
}

/** A surface above the whole window: drawn while the workbench's `dialog` names it. */
export interface SurfaceArea {
  kind: "surface";
  id: string;
  /** Not loaded when it opens: what is typed right after its chord belongs to it already. */
  surface: ComponentType<{ close: () => void }>;
}

/** A button in every console. */
interface ConsoleArea {
  kind: "console";
  id: string;
  /** `append` adds to what is being written there, also after the console has left the screen. */
  tool: ComponentType<{ append: (words: string) => void }>;
}

export interface SettingsArea {
  kind: "settings";
  id: string;
  group: "app" | "account" | "agent" | "connections";
  title: () => string;
  /** Other words by which one looks for it. */
  keywords?: string;
  /** It has more than its title at the top, or pages inside it. */
  drawsTitle?: true;
  load: Loaded<Record<string, never>>;
}

/** Places on other machines where a new session can begin. */
interface PlaceArea {
  kind: "place";
  id: string;
  /** Its rows in the list of places, of what is known so far. */
  places: (workbench: Workbench) => readonly Place[];
  /** Asks for them anew; called when the list comes into sight. */
  read?: (workbench: Workbench) => Promise<unknown>;
  /** What else there is to choose, below the list while one of its places is chosen. */
  choice?: ComponentType<{ session: Session }>;
  /** What there is to say about a place, above the console of its sessions. */
  note?: ComponentType<{ session: Session }>;
  /** The way to a place that is not listed yet: a button below the list, and what takes the list's place. */
  way?: {
    label: () => string;
    isOpen: (workbench: Workbench) => Signal<boolean>;
    view: ComponentType<{ session: Session }>;
  };
  /**
   * Makes the place ready after the first text was sent and before the agent gets it. May name the session
   * (`sessions.name`) when it exists from then on, and add steps to its turn. A failure gives the text back, and so
   * does the person who stops it.
   */
  prepare?: (workbench: Workbench, session: Session, stopped: AbortSignal) => Promise<unknown>;
}

type IntentOf<K extends ShellIntent["kind"]> = Extract<ShellIntent, { kind: K }>;

/** What the page carries out when menu, keyboard or host ask for it. */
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
