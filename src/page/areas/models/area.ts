/*
 * Describes the models page to the settings; `load` imports its code.
 */
import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const models = settingsArea({
  id: "models",
  group: "agent",
  title: texts.title,
  load: () => import("./models.tsx"),
});
