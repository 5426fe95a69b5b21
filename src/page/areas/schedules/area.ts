/*
 * Ties the "schedules" tab to the Schedules component as its main view.
 */
import { mainArea } from "../../store/area.ts";
import { Schedules } from "./schedules.tsx";

export const schedules = mainArea({ tab: "schedules", main: Schedules });
