import { notOfferedText } from "../../shared/shell-texts/not-offered.ts";
import type { RequestHandler } from "./bridge-services.ts";

/** The one answer of every request whose subsystem this version does not have. */
export function notOffered(): never {
  throw new Error(notOfferedText());
}

export function notOfferedHandlers<Method extends string>(
  ...methods: Method[]
): Record<Method, RequestHandler> {
  return Object.fromEntries(methods.map((method) => [method, notOffered])) as unknown as Record<
    Method,
    RequestHandler
  >;
}
