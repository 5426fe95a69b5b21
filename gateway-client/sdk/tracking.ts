import { group } from "../lib/group.ts";
import { Experiments } from "./experiments.ts";
import { Runs } from "./runs.ts";

/** Experiments and their runs. */
export class Tracking extends group({
  experiments: Experiments,
  runs: Runs,
}) {}
