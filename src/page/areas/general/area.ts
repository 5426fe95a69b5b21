import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const general = settingsArea({
  id: "general",
  group: "app",
  title: texts.title,
  // In both languages, since a person who looks for the other language may not read this one.
  keywords: "idioma language português portuguese inglês english",
  load: () => import("./general.tsx"),
});
