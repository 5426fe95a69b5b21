import { account } from "./areas/account/area.ts";
import { code, codeCommands } from "./areas/code/area.ts";
import { general } from "./areas/general/area.ts";
import { models } from "./areas/models/area.ts";
import { palette, paletteCommands } from "./areas/palette/area.ts";
import { accountCommands, settings } from "./areas/settings/area.ts";
import { frameCommands, shortcuts } from "./frame/commands.ts";
import type { Area } from "./store/area.ts";

/** Everything that the page offers, in the order in which it is listed. */
export const areas: readonly Area[] = [
  frameCommands,
  shortcuts,
  palette,
  paletteCommands,
  code,
  codeCommands,
  settings,
  accountCommands,
  general,
  account,
  models,
];
