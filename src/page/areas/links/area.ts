/*
 * Registers the link settings under connections and loads their component on demand.
 */
import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const links = settingsArea({
  id: "links",
  group: "connections",
  title: texts.title,
  load: () => import("./links.tsx"),
});
