/*
 * Declares the settings area for connectors, whose page is imported only when `load` runs.
 */
import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const connectors = settingsArea({
  id: "connectors",
  group: "connections",
  title: texts.title,
  drawsTitle: true,
  load: () => import("./connectors.tsx"),
});
