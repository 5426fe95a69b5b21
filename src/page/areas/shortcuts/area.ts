/*
 * Describes the shortcuts page, whose code is imported only when `load` runs.
 */
import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const shortcutSettings = settingsArea({
  id: "shortcuts",
  group: "app",
  title: texts.title,
  load: () => import("./shortcuts.tsx"),
});
