import { computeUsageGetComputeUsage } from "../funcs/computeUsageGetComputeUsage.ts";
import { group } from "../lib/group.ts";

/** What compute resources were used. */
export class ComputeUsage extends group({
  getComputeUsage: computeUsageGetComputeUsage,
}) {}
