import { group } from "../lib/group.ts";
import { SDKLlm } from "./sdkllm.ts";

/** Roles on objects of the gateway. */
export class Permissions extends group({
  llm: SDKLlm,
}) {}
