/*
 * Registers other hosts in two places of the app: as folders to work in and as a page in the
 * settings. The list of places is derived from the hosts that the store knows, while connecting,
 * choosing and preparing a host are left to the neighbouring modules that are plugged in here.
 */
import { targetLabel } from "../../../shared/remote/remote-workspace.ts";
import { isRemoteCwd } from "../../../shared/sessions/remote-target.ts";
import { placeArea, settingsArea } from "../../store/area.ts";
import { remoteFolderName } from "../../words/folders.ts";
import { ConnectPlace } from "./connect-place.tsx";
import { HostChoice } from "./host-choice.tsx";
import { HostNote } from "./host-note.tsx";
import { prepareHost } from "./prepare.ts";
import { hostConnection } from "./state.ts";
import { texts } from "./texts.ts";

/**
 * Holds functions, so the container's name is worded when the list is built. The keys are the
 * kinds of a target; a new kind needs an entry.
 */
const KINDS = { ssh: () => "SSH", docker: texts.container, wsl: () => "WSL" };

export const remotePlaces = placeArea({
  id: "remote",
  // Hosts that were never reached are not listed, since their names may be misspelt.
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
  choice: HostChoice,
  note: HostNote,
  prepare: prepareHost,
  // A session on a host that is no longer listed gets its own text; undefined stands for all other
  // cases. With an empty list every remote session counts as forgotten, since "every" is true for
  // no entries. Unlike the places above, hosts that were never reached count as listed here.
  deletion: ({ hosts }, { cwd, title }) => {
    const isForgotten =
      isRemoteCwd(cwd) && hosts.workspaces.value.every((workspace) => workspace.cwd !== cwd);
    return isForgotten ? texts.onlyUnlisted(title) : undefined;
  },
});

export const remoteSettings = settingsArea({
  id: "remote",
  group: "connections",
  title: texts.title,
  keywords: "conectar connect ssh servidor server contêiner container docker wsl",
  drawsTitle: true,
  load: () => import("./hosts.tsx"),
});
