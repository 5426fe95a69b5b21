import { llmEvalsAppendAgentTrials } from "../funcs/llmEvalsAppendAgentTrials.ts";
import { llmEvalsCancelRun } from "../funcs/llmEvalsCancelRun.ts";
import { llmEvalsCreateRun } from "../funcs/llmEvalsCreateRun.ts";
import { llmEvalsCreateSchedule } from "../funcs/llmEvalsCreateSchedule.ts";
import { llmEvalsCreateSuite } from "../funcs/llmEvalsCreateSuite.ts";
import { llmEvalsCreateSuiteVersion } from "../funcs/llmEvalsCreateSuiteVersion.ts";
import { llmEvalsDeleteRun } from "../funcs/llmEvalsDeleteRun.ts";
import { llmEvalsDeleteSchedule } from "../funcs/llmEvalsDeleteSchedule.ts";
import { llmEvalsDeleteSuite } from "../funcs/llmEvalsDeleteSuite.ts";
import { llmEvalsGetArtifacts } from "../funcs/llmEvalsGetArtifacts.ts";
import { llmEvalsGetRun } from "../funcs/llmEvalsGetRun.ts";
import { llmEvalsGetRunOverview } from "../funcs/llmEvalsGetRunOverview.ts";
import { llmEvalsGetSampleAudio } from "../funcs/llmEvalsGetSampleAudio.ts";
import { llmEvalsGetSampleTrajectory } from "../funcs/llmEvalsGetSampleTrajectory.ts";
import { llmEvalsGetSchedule } from "../funcs/llmEvalsGetSchedule.ts";
import { llmEvalsGetSuite } from "../funcs/llmEvalsGetSuite.ts";
import { llmEvalsGetSuiteLeaderboard } from "../funcs/llmEvalsGetSuiteLeaderboard.ts";
import { llmEvalsGetSuiteVersion } from "../funcs/llmEvalsGetSuiteVersion.ts";
import { llmEvalsImportAgentRun } from "../funcs/llmEvalsImportAgentRun.ts";
import { llmEvalsImportHistoricalResults } from "../funcs/llmEvalsImportHistoricalResults.ts";
import { llmEvalsListRuns } from "../funcs/llmEvalsListRuns.ts";
import { llmEvalsListSamples } from "../funcs/llmEvalsListSamples.ts";
import { llmEvalsListScheduleRuns } from "../funcs/llmEvalsListScheduleRuns.ts";
import { llmEvalsListSchedules } from "../funcs/llmEvalsListSchedules.ts";
import { llmEvalsListSuiteLeaderboardRuns } from "../funcs/llmEvalsListSuiteLeaderboardRuns.ts";
import { llmEvalsListSuites } from "../funcs/llmEvalsListSuites.ts";
import { llmEvalsListSuiteVersions } from "../funcs/llmEvalsListSuiteVersions.ts";
import { llmEvalsRerunFailedSamples } from "../funcs/llmEvalsRerunFailedSamples.ts";
import { llmEvalsRetryFailedRun } from "../funcs/llmEvalsRetryFailedRun.ts";
import { llmEvalsTriggerSchedule } from "../funcs/llmEvalsTriggerSchedule.ts";
import { llmEvalsUpdateSchedule } from "../funcs/llmEvalsUpdateSchedule.ts";
import { llmEvalsUploadSampleTrajectory } from "../funcs/llmEvalsUploadSampleTrajectory.ts";
import { group } from "../lib/group.ts";

/** Evaluation of models: suites, runs, samples and schedules. */
export class Evals extends group({
  importHistoricalResults: llmEvalsImportHistoricalResults,
  createSuite: llmEvalsCreateSuite,
  listSuites: llmEvalsListSuites,
  getSuite: llmEvalsGetSuite,
  deleteSuite: llmEvalsDeleteSuite,
  createSuiteVersion: llmEvalsCreateSuiteVersion,
  listSuiteVersions: llmEvalsListSuiteVersions,
  getSuiteVersion: llmEvalsGetSuiteVersion,
  listSuiteLeaderboardRuns: llmEvalsListSuiteLeaderboardRuns,
  getSuiteLeaderboard: llmEvalsGetSuiteLeaderboard,
  createRun: llmEvalsCreateRun,
  listRuns: llmEvalsListRuns,
  getRun: llmEvalsGetRun,
  deleteRun: llmEvalsDeleteRun,
  cancelRun: llmEvalsCancelRun,
  rerunFailedSamples: llmEvalsRerunFailedSamples,
  retryFailedRun: llmEvalsRetryFailedRun,
  getRunOverview: llmEvalsGetRunOverview,
  listSamples: llmEvalsListSamples,
  getSampleAudio: llmEvalsGetSampleAudio,
  getSampleTrajectory: llmEvalsGetSampleTrajectory,
  uploadSampleTrajectory: llmEvalsUploadSampleTrajectory,
  getArtifacts: llmEvalsGetArtifacts,
  importAgentRun: llmEvalsImportAgentRun,
  appendAgentTrials: llmEvalsAppendAgentTrials,
  createSchedule: llmEvalsCreateSchedule,
  listSchedules: llmEvalsListSchedules,
  getSchedule: llmEvalsGetSchedule,
  updateSchedule: llmEvalsUpdateSchedule,
  deleteSchedule: llmEvalsDeleteSchedule,
  triggerSchedule: llmEvalsTriggerSchedule,
  listScheduleRuns: llmEvalsListScheduleRuns,
}) {}
