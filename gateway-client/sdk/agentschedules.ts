import { agentSchedulesCreateAgentSchedule } from "../funcs/agentSchedulesCreateAgentSchedule.ts";
import { agentSchedulesDeleteAgentSchedule } from "../funcs/agentSchedulesDeleteAgentSchedule.ts";
import { agentSchedulesGetAgentSchedule } from "../funcs/agentSchedulesGetAgentSchedule.ts";
import { agentSchedulesListAgentSchedules } from "../funcs/agentSchedulesListAgentSchedules.ts";
import { agentSchedulesPauseAgentSchedule } from "../funcs/agentSchedulesPauseAgentSchedule.ts";
import { agentSchedulesResumeAgentSchedule } from "../funcs/agentSchedulesResumeAgentSchedule.ts";
import { agentSchedulesUpdateAgentSchedule } from "../funcs/agentSchedulesUpdateAgentSchedule.ts";
import { group } from "../lib/group.ts";

/** When an agent runs by itself. */
export class AgentSchedules extends group({
  listAgentSchedules: agentSchedulesListAgentSchedules,
  createAgentSchedule: agentSchedulesCreateAgentSchedule,
  getAgentSchedule: agentSchedulesGetAgentSchedule,
  updateAgentSchedule: agentSchedulesUpdateAgentSchedule,
  deleteAgentSchedule: agentSchedulesDeleteAgentSchedule,
  pauseAgentSchedule: agentSchedulesPauseAgentSchedule,
  resumeAgentSchedule: agentSchedulesResumeAgentSchedule,
}) {}
