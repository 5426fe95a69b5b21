import { computeVolumesCreateStandaloneVolume } from "../funcs/computeVolumesCreateStandaloneVolume.ts";
import { computeVolumesDeleteStandaloneVolume } from "../funcs/computeVolumesDeleteStandaloneVolume.ts";
import { computeVolumesGetStandaloneVolume } from "../funcs/computeVolumesGetStandaloneVolume.ts";
import { computeVolumesListStandaloneVolumeAttachments } from "../funcs/computeVolumesListStandaloneVolumeAttachments.ts";
import { computeVolumesListStandaloneVolumes } from "../funcs/computeVolumesListStandaloneVolumes.ts";
import { group } from "../lib/group.ts";

/** Storage that outlives containers. */
export class ComputeVolumes extends group({
  listStandaloneVolumes: computeVolumesListStandaloneVolumes,
  createStandaloneVolume: computeVolumesCreateStandaloneVolume,
  deleteStandaloneVolume: computeVolumesDeleteStandaloneVolume,
  getStandaloneVolume: computeVolumesGetStandaloneVolume,
  listStandaloneVolumeAttachments: computeVolumesListStandaloneVolumeAttachments,
}) {}
