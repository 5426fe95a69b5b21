/*
 * Registers the settings page for execution traces, whose component is imported on demand.
 */
import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const traces = settingsArea({
  id: "traces",
  group: "agent",
  title: texts.title,
  drawsTitle: true,
  load: () => import("./traces.tsx"),
});
