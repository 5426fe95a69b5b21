/*
 * Registers the subagents page as a settings area and imports its code only when `load` is called.
 */
import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const subagents = settingsArea({
  id: "subagents",
  group: "agent",
  title: texts.title,
  drawsTitle: true,
  load: () => import("./subagents.tsx"),
});
