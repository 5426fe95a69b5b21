import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const general = settingsArea({
  id: "general",
  group: "app",
  title: texts.title,
  load: () => import("./general.tsx"),
});
