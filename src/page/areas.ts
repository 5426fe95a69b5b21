import { account } from "./areas/account/area.ts";
import { code, codeCommands } from "./areas/code/area.ts";
import { general } from "./areas/general/area.ts";
import { accountCommands, settings } from "./areas/settings/area.ts";
import { frameCommands } from "./frame/commands.ts";
import type { Area } from "./store/area.ts";

/** Everything that the page offers, in the order in which it is listed. */
export const areas: readonly Area[] = [
  frameCommands,
  code,
  codeCommands,
  settings,
  accountCommands,
  general,
  account,
];
