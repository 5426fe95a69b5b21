import { stepArea } from "../../store/area.ts";

/** A connector's view, shown in the step instead of its text. */
export const connectorApp = stepArea({
  shows: (item) => item.result.value?.app !== undefined,
  load: () => import("./connector-app.tsx"),
});
