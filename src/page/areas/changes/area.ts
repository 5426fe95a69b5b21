import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import { panelArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const changes = panelArea({
  id: "changes",
  icon: "changes",
  title: texts.title,
  offered: (session) => session.folder.value !== "" && session.folder.value !== CLOUD_FOLDER,
  load: () => import("./changes.tsx"),
});
