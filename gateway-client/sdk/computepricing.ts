import { computePricingGetPricing } from "../funcs/computePricingGetPricing.ts";
import { computePricingPutPricing } from "../funcs/computePricingPutPricing.ts";
import { group } from "../lib/group.ts";

/** The price of storage. */
export class ComputePricing extends group({
  getPricing: computePricingGetPricing,
  putPricing: computePricingPutPricing,
}) {}
