import { string } from "../../lib/schema.ts";
import { typedError } from "./typed-error.ts";

/** A refusal of the analytics operations. */
export class AnalyticsError extends typedError("AnalyticsError", { code: string, message: string }) {}
