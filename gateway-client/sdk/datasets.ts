import { datasetsCancelGeneration } from "../funcs/datasetsCancelGeneration.ts";
import { datasetsCreateGeneration } from "../funcs/datasetsCreateGeneration.ts";
import { datasetsGetFormat } from "../funcs/datasetsGetFormat.ts";
import { datasetsGetGeneration } from "../funcs/datasetsGetGeneration.ts";
import { datasetsGetGenerationEvents } from "../funcs/datasetsGetGenerationEvents.ts";
import { datasetsGetGenerationLogs } from "../funcs/datasetsGetGenerationLogs.ts";
import { datasetsGetGenerator } from "../funcs/datasetsGetGenerator.ts";
import { datasetsListFormats } from "../funcs/datasetsListFormats.ts";
import { datasetsListGenerations } from "../funcs/datasetsListGenerations.ts";
import { datasetsListGenerators } from "../funcs/datasetsListGenerators.ts";
import { datasetsQuoteGenerator } from "../funcs/datasetsQuoteGenerator.ts";
import { group } from "../lib/group.ts";

/** Datasets made by generators. */
export class Datasets extends group({
  listFormats: datasetsListFormats,
  listGenerators: datasetsListGenerators,
  getGenerator: datasetsGetGenerator,
  quoteGenerator: datasetsQuoteGenerator,
  listGenerations: datasetsListGenerations,
  createGeneration: datasetsCreateGeneration,
  getGeneration: datasetsGetGeneration,
  getGenerationLogs: datasetsGetGenerationLogs,
  getGenerationEvents: datasetsGetGenerationEvents,
  cancelGeneration: datasetsCancelGeneration,
  getFormat: datasetsGetFormat,
}) {}
