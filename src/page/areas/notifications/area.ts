/*
 * Describes the notifications page to the settings and imports its component on demand.
 */
import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const notifications = settingsArea({
  id: "notifications",
  group: "app",
  title: texts.title,
  load: () => import("./notifications.tsx"),
});
