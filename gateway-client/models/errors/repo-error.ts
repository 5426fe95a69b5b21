import { string } from "../../lib/schema.ts";
import { typedError } from "./typed-error.ts";

/** A refusal of the repository operations. */
export class RepoError extends typedError("RepoError", { correlation_id: string, error: string }) {}
