import { settingsArea } from "../../store/area.ts";
import { texts } from "./texts.ts";

export const account = settingsArea({
  id: "account",
  group: "account",
  title: texts.title,
  keywords: "conta account",
  load: () => import("./account.tsx"),
});
