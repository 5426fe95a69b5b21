/*
 * Offers the whiteboard as a panel and imports its view on demand. It is left out when the
 * folder's place counts as elsewhere.
 */
import { isElsewhere } from "../../../shared/places/place.ts";
import { panelArea } from "../../store/area.ts";
import { BOARD } from "../../store/window/agent-panels.ts";
import { texts } from "./texts.ts";

export const whiteboard = panelArea({
  id: BOARD,
  icon: "board",
  title: texts.title,
  offered: ({ folder }) => !isElsewhere(folder.value),
  load: () => import("./whiteboard.tsx"),
});
