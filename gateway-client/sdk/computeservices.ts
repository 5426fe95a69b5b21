import { computeServicesCreateService } from "../funcs/computeServicesCreateService.ts";
import { computeServicesGetService } from "../funcs/computeServicesGetService.ts";
import { computeServicesListServiceEvents } from "../funcs/computeServicesListServiceEvents.ts";
import { computeServicesListServiceInstances } from "../funcs/computeServicesListServiceInstances.ts";
import { computeServicesListServiceLogs } from "../funcs/computeServicesListServiceLogs.ts";
import { computeServicesListServices } from "../funcs/computeServicesListServices.ts";
import { computeServicesTerminateService } from "../funcs/computeServicesTerminateService.ts";
import { computeServicesUpdateServiceScaling } from "../funcs/computeServicesUpdateServiceScaling.ts";
import { group } from "../lib/group.ts";

/** Containers that keep running. */
export class ComputeServices extends group({
  listServices: computeServicesListServices,
  createService: computeServicesCreateService,
  getService: computeServicesGetService,
  listServiceEvents: computeServicesListServiceEvents,
  listServiceInstances: computeServicesListServiceInstances,
  listServiceLogs: computeServicesListServiceLogs,
  updateServiceScaling: computeServicesUpdateServiceScaling,
  terminateService: computeServicesTerminateService,
}) {}
