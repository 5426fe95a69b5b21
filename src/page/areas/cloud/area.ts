/*
 * Describes what the cloud adds to the page: a place for sessions, a panel and a section of the
 * settings. The place and the panel recognise a cloud session by its folder, `CLOUD_FOLDER`. The
 * code of the panel and of the settings is imported only when `load` is called.
 */
import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import { panelArea, placeArea, settingsArea } from "../../store/area.ts";
import { CloudPlace } from "./cloud-place.tsx";
import { EndingSoon } from "./ending-soon.tsx";
import { prepareCloud } from "./prepare.ts";
import { cloudAccount } from "./state.ts";
import { texts } from "./texts.ts";

export const cloudPlace = placeArea({
  id: "cloud",
  places: ({ settings }) =>
    settings.current.value.cloudSessionsEnabled
      ? [{ folder: CLOUD_FOLDER, icon: "globe", name: texts.cloud(), detail: texts.placeDetail(), kind: "" }]
      : [],
  read: async ({ host, settings }) => {
    // While cloud sessions are switched off, the account isn't read.
    if (settings.current.peek().cloudSessionsEnabled) await cloudAccount(host).read();
  },
  choice: CloudPlace,
  note: EndingSoon,
  prepare: prepareCloud,
  // Sessions in other folders get undefined instead of the cloud's words.
  deletion: (_, { cwd, title }) => (cwd === CLOUD_FOLDER ? texts.deletion(title) : undefined),
});

export const cloudRepositories = panelArea({
  id: "repositories",
  icon: "branch",
  title: texts.repositories,
  offered: (session) => session.folder.value === CLOUD_FOLDER,
  load: () => import("./repositories-panel.tsx"),
});

export const cloudSettings = settingsArea({
  id: "cloud",
  group: "connections",
  title: texts.cloud,
  drawsTitle: true,
  load: () => import("./cloud-settings.tsx"),
});
