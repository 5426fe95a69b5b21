/*
 * Adds the preview to the panels beside the conversation, offers it only while the session has an
 * open document, and imports its view when it is first needed.
 */
import { panelArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const preview = panelArea({
  id: "preview",
  icon: "document",
  title: texts.title,
  offered: (session) => session.document.value !== null,
  load: () => import("./preview.tsx"),
});
