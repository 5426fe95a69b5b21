import { computeCatalogCreateComputeQuote } from "../funcs/computeCatalogCreateComputeQuote.ts";
import { computeCatalogGetAccelerator } from "../funcs/computeCatalogGetAccelerator.ts";
import { computeCatalogListAccelerators } from "../funcs/computeCatalogListAccelerators.ts";
import { computeCatalogListComputeOffers } from "../funcs/computeCatalogListComputeOffers.ts";
import { computeCatalogListComputeProviders } from "../funcs/computeCatalogListComputeProviders.ts";
import { group } from "../lib/group.ts";

/** What machines there are, and what they cost. */
export class ComputeCatalog extends group({
  listAccelerators: computeCatalogListAccelerators,
  getAccelerator: computeCatalogGetAccelerator,
  listComputeOffers: computeCatalogListComputeOffers,
  listComputeProviders: computeCatalogListComputeProviders,
  createComputeQuote: computeCatalogCreateComputeQuote,
}) {}
