/*
 * Describes the skills page, which draws its own title and loads on demand.
 */
import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const skills = settingsArea({
  id: "skills",
  group: "agent",
  title: texts.title,
  drawsTitle: true,
  load: () => import("./skills.tsx"),
});
