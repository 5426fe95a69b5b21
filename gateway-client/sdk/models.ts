import { llmModelsActivateRegistryEntry } from "../funcs/llmModelsActivateRegistryEntry.ts";
import { llmModelsAddCatalogEntry } from "../funcs/llmModelsAddCatalogEntry.ts";
import { llmModelsAddCatalogOrgAccess } from "../funcs/llmModelsAddCatalogOrgAccess.ts";
import { llmModelsCheckCatalogHealth } from "../funcs/llmModelsCheckCatalogHealth.ts";
import { llmModelsClearClusterPrice } from "../funcs/llmModelsClearClusterPrice.ts";
import { llmModelsClearOrgPrice } from "../funcs/llmModelsClearOrgPrice.ts";
import { llmModelsDeactivateRegistryEntry } from "../funcs/llmModelsDeactivateRegistryEntry.ts";
import { llmModelsDeleteCatalogEntry } from "../funcs/llmModelsDeleteCatalogEntry.ts";
import { llmModelsDeleteOrgAutoModel } from "../funcs/llmModelsDeleteOrgAutoModel.ts";
import { llmModelsGet } from "../funcs/llmModelsGet.ts";
import { llmModelsGetClusterCurrency } from "../funcs/llmModelsGetClusterCurrency.ts";
import { llmModelsList } from "../funcs/llmModelsList.ts";
import { llmModelsListCatalog } from "../funcs/llmModelsListCatalog.ts";
import { llmModelsListCatalogModelAccess } from "../funcs/llmModelsListCatalogModelAccess.ts";
import { llmModelsListCatalogOrgAccess } from "../funcs/llmModelsListCatalogOrgAccess.ts";
import { llmModelsListClusterPrices } from "../funcs/llmModelsListClusterPrices.ts";
import { llmModelsListEffectivePrices } from "../funcs/llmModelsListEffectivePrices.ts";
import { llmModelsListOrgAutoModels } from "../funcs/llmModelsListOrgAutoModels.ts";
import { llmModelsListOrgPrices } from "../funcs/llmModelsListOrgPrices.ts";
import { llmModelsListRegistry } from "../funcs/llmModelsListRegistry.ts";
import { llmModelsPutOrgAutoModel } from "../funcs/llmModelsPutOrgAutoModel.ts";
import { llmModelsReplaceCatalogOrgAccess } from "../funcs/llmModelsReplaceCatalogOrgAccess.ts";
import { llmModelsSetClusterCurrency } from "../funcs/llmModelsSetClusterCurrency.ts";
import { llmModelsSetClusterPrice } from "../funcs/llmModelsSetClusterPrice.ts";
import { llmModelsSetOrgPrice } from "../funcs/llmModelsSetOrgPrice.ts";
import { llmModelsUpdateCatalogEntry } from "../funcs/llmModelsUpdateCatalogEntry.ts";
import { group } from "../lib/group.ts";

/** Models: their catalogue, who may use them, and their prices. */
export class Models extends group({
  list: llmModelsList,
  get: llmModelsGet,
  listCatalog: llmModelsListCatalog,
  addCatalogEntry: llmModelsAddCatalogEntry,
  updateCatalogEntry: llmModelsUpdateCatalogEntry,
  deleteCatalogEntry: llmModelsDeleteCatalogEntry,
  checkCatalogHealth: llmModelsCheckCatalogHealth,
  listCatalogOrgAccess: llmModelsListCatalogOrgAccess,
  addCatalogOrgAccess: llmModelsAddCatalogOrgAccess,
  replaceCatalogOrgAccess: llmModelsReplaceCatalogOrgAccess,
  listCatalogModelAccess: llmModelsListCatalogModelAccess,
  listRegistry: llmModelsListRegistry,
  activateRegistryEntry: llmModelsActivateRegistryEntry,
  deactivateRegistryEntry: llmModelsDeactivateRegistryEntry,
  listOrgAutoModels: llmModelsListOrgAutoModels,
  putOrgAutoModel: llmModelsPutOrgAutoModel,
  deleteOrgAutoModel: llmModelsDeleteOrgAutoModel,
  getClusterCurrency: llmModelsGetClusterCurrency,
  setClusterCurrency: llmModelsSetClusterCurrency,
  listClusterPrices: llmModelsListClusterPrices,
  setClusterPrice: llmModelsSetClusterPrice,
  clearClusterPrice: llmModelsClearClusterPrice,
  listOrgPrices: llmModelsListOrgPrices,
  setOrgPrice: llmModelsSetOrgPrice,
  clearOrgPrice: llmModelsClearOrgPrice,
  listEffectivePrices: llmModelsListEffectivePrices,
}) {}
