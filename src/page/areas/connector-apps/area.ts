import { stepArea } from "../../store/area.ts";

/** What a connector's tool shows the person in place of its text. */
export const connectorApp = stepArea({
  shows: (item) => item.result.value?.app !== undefined,
  load: () => import("./connector-app.tsx"),
});
