import { panelArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const changes = panelArea({
  id: "changes",
  icon: "changes",
  title: texts.title,
  offered: (session) => session.folder.value !== "",
  load: () => import("./changes.tsx"),
});
