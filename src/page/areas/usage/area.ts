/*
 * Adds the usage page to the account group of the settings; its code is imported on demand.
 */
import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const usage = settingsArea({
  id: "usage",
  group: "account",
  title: texts.title,
  keywords: "consumo",
  load: () => import("./usage.tsx"),
});
