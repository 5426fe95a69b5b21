import type { ComponentType } from "preact";
import type { ShellIntent, Tab } from "../../shared/shortcuts/shell-intent.ts";
import type { IconName } from "../ui/icons.tsx";
import type { Session } from "./session.ts";
import type { ToolItem } from "./turn.ts";
import type { Workbench } from "./workbench.ts";

type Loaded<Props> = () => Promise<{ default: ComponentType<Props> }>;

/** One of the four tabs, with its own sidebar. */
export interface MainArea {
  kind: "main";
  tab: Tab;
  sidebar: ComponentType;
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
export interface ConsoleArea {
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
  /** It has more than its title at the top, or pages inside it. */
  drawsTitle?: true;
  load: Loaded<Record<string, never>>;
}

type IntentOf<K extends ShellIntent["kind"]> = Extract<ShellIntent, { kind: K }>;

/** What the page carries out when menu, keyboard or host ask for it. */
export interface Commands {
  kind: "commands";
  intents: { [K in ShellIntent["kind"]]?: (workbench: Workbench, intent: IntentOf<K>) => void };
}

export type Area = MainArea | PanelArea | StepArea | SurfaceArea | ConsoleArea | SettingsArea | Commands;

export const mainArea = (area: Omit<MainArea, "kind">): MainArea => ({ kind: "main", ...area });
export const panelArea = (area: Omit<PanelArea, "kind">): PanelArea => ({ kind: "panel", ...area });
export const stepArea = (area: Omit<StepArea, "kind">): StepArea => ({ kind: "step", ...area });
export const surfaceArea = (area: Omit<SurfaceArea, "kind">): SurfaceArea => ({ kind: "surface", ...area });
export const consoleArea = (area: Omit<ConsoleArea, "kind">): ConsoleArea => ({ kind: "console", ...area });
export const settingsArea = (area: Omit<SettingsArea, "kind">): SettingsArea => ({
  kind: "settings",
  ...area,
});
export const commands = (intents: Commands["intents"]): Commands => ({ kind: "commands", intents });
