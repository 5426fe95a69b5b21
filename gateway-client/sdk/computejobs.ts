import { computeJobsCreateJob } from "../funcs/computeJobsCreateJob.ts";
import { computeJobsGetJob } from "../funcs/computeJobsGetJob.ts";
import { computeJobsListJobEvents } from "../funcs/computeJobsListJobEvents.ts";
import { computeJobsListJobInstances } from "../funcs/computeJobsListJobInstances.ts";
import { computeJobsListJobLogs } from "../funcs/computeJobsListJobLogs.ts";
import { computeJobsListJobs } from "../funcs/computeJobsListJobs.ts";
import { computeJobsTerminateJob } from "../funcs/computeJobsTerminateJob.ts";
import { group } from "../lib/group.ts";

/** Containers that run until they are done. */
export class ComputeJobs extends group({
  listJobs: computeJobsListJobs,
  createJob: computeJobsCreateJob,
  getJob: computeJobsGetJob,
  listJobEvents: computeJobsListJobEvents,
  listJobInstances: computeJobsListJobInstances,
  listJobLogs: computeJobsListJobLogs,
  terminateJob: computeJobsTerminateJob,
}) {}
