import { llmFineTuningCancel } from "../funcs/llmFineTuningCancel.ts";
import { llmFineTuningCreate } from "../funcs/llmFineTuningCreate.ts";
import { llmFineTuningList } from "../funcs/llmFineTuningList.ts";
import { llmFineTuningListCheckpoints } from "../funcs/llmFineTuningListCheckpoints.ts";
import { llmFineTuningListEvents } from "../funcs/llmFineTuningListEvents.ts";
import { llmFineTuningPause } from "../funcs/llmFineTuningPause.ts";
import { llmFineTuningResume } from "../funcs/llmFineTuningResume.ts";
import { llmFineTuningRetrieve } from "../funcs/llmFineTuningRetrieve.ts";
import { group } from "../lib/group.ts";

/** Jobs that train a model further. */
export class FineTuning extends group({
  create: llmFineTuningCreate,
  list: llmFineTuningList,
  retrieve: llmFineTuningRetrieve,
  cancel: llmFineTuningCancel,
  pause: llmFineTuningPause,
  resume: llmFineTuningResume,
  listEvents: llmFineTuningListEvents,
  listCheckpoints: llmFineTuningListCheckpoints,
}) {}
