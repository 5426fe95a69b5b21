/*
 * Registers the memory page under agent; the page draws its own title.
 */
import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const memory = settingsArea({
  id: "memory",
  group: "agent",
  title: texts.title,
  drawsTitle: true,
  load: () => import("./memory.tsx"),
});
