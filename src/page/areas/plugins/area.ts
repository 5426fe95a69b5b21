/*
 * Registers the plugins settings page and the step for items named plugin_hook; both fetch their
 * component through a dynamic import.
 */
import { settingsArea, stepArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const plugins = settingsArea({
  id: "plugins",
  group: "connections",
  title: texts.title,
  drawsTitle: true,
  load: () => import("./plugins.tsx"),
});

export const hookStep = stepArea({
  shows: ({ name }) => name === "plugin_hook",
  load: () => import("./hook-step.tsx"),
});
