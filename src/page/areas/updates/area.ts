/*
 * Registers the updates page of the settings, imported on demand.
 */
import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const updates = settingsArea({
  id: "updates",
  group: "app",
  title: texts.title,
  load: () => import("./updates.tsx"),
});
