import { targetLabel } from "../../../shared/remote/remote-workspace.ts";
import { placeArea, settingsArea } from "../../store/area.ts";
import { remoteFolderName } from "../../ui/words/folders.ts";
import { ConnectPlace } from "./connect-place.tsx";
import { LentAccount } from "./lent-account.tsx";
import { LostHost } from "./lost-host.tsx";
import { prepareHost } from "./prepare.ts";
import { hostConnection } from "./state.ts";
import { texts } from "./texts.ts";

const KINDS = { ssh: () => "SSH", docker: texts.container, wsl: () => "WSL" };

export const remotePlaces = placeArea({
  id: "remote",
  // One that was never reached may be a slip of the pen.
  places: ({ hosts }) =>
    hosts.workspaces.value
      .filter(({ serverId }) => serverId !== undefined)
      .map((workspace) => ({
        folder: workspace.cwd,
        icon: "folder",
        name: remoteFolderName(workspace),
        detail: `${targetLabel(workspace.target)} · ${workspace.root}`,
        kind: KINDS[workspace.target.kind](),
      })),
  read: ({ hosts }) => hosts.read(),
  way: { label: texts.way, isOpen: ({ host }) => hostConnection(host).isOpen, view: ConnectPlace },
  choice: LentAccount,
  note: LostHost,
  prepare: prepareHost,
});

export const remoteSettings = settingsArea({
  id: "remote",
  group: "connections",
  title: texts.title,
  drawsTitle: true,
  load: () => import("./hosts.tsx"),
});
