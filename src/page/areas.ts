import { account } from "./areas/account/area.ts";
import { browser, browserCommands } from "./areas/browser/area.ts";
import { changes } from "./areas/changes/area.ts";
import { chat, chatCommands } from "./areas/chat/area.ts";
import { cloudPlace, cloudRepositories, cloudSettings } from "./areas/cloud/area.ts";
import { code, codeCommands } from "./areas/code/area.ts";
import { connectorApp } from "./areas/connector-apps/area.ts";
import { connectors } from "./areas/connectors/area.ts";
import { dictation } from "./areas/dictation/area.ts";
import { general } from "./areas/general/area.ts";
import { links } from "./areas/links/area.ts";
import { memory } from "./areas/memory/area.ts";
import { models } from "./areas/models/area.ts";
import { notifications } from "./areas/notifications/area.ts";
import { palette, paletteCommands } from "./areas/palette/area.ts";
import { hookStep, plugins } from "./areas/plugins/area.ts";
import { preview } from "./areas/preview/area.ts";
import { remotePlaces, remoteSettings } from "./areas/remote/area.ts";
import { schedules } from "./areas/schedules/area.ts";
import { accountCommands, settings } from "./areas/settings/area.ts";
import { shortcutSettings } from "./areas/shortcuts/area.ts";
import { skills } from "./areas/skills/area.ts";
import { subagents } from "./areas/subagents/area.ts";
import { terminal, terminalCommands } from "./areas/terminal/area.ts";
import { traces } from "./areas/traces/area.ts";
import { updates } from "./areas/updates/area.ts";
import { usage } from "./areas/usage/area.ts";
import { whiteboard } from "./areas/whiteboard/area.ts";
import { frameCommands, shortcuts } from "./frame/commands.ts";
import type { Area } from "./store/area.ts";

/** All areas of the page, in the order in which they are listed. */
export const areas: readonly Area[] = [
  frameCommands,
  shortcuts,
  palette,
  paletteCommands,
  code,
  codeCommands,
  changes,
  cloudRepositories,
  whiteboard,
  preview,
  schedules,
  settings,
  accountCommands,
  general,
  shortcutSettings,
  notifications,
  updates,
  account,
  usage,
  models,
  memory,
  traces,
  links,
  connectors,
  connectorApp,
  subagents,
  skills,
  plugins,
  hookStep,
  remotePlaces,
  remoteSettings,
  cloudPlace,
  cloudSettings,
  chat,
  chatCommands,
  dictation,
  browser,
  browserCommands,
  terminal,
  terminalCommands,
];
