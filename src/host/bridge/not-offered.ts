import type { RequestHandlers } from "../../shared/protocol/requests.ts";
import { notOfferedText } from "../../shared/shell-texts/not-offered.ts";

/** The one answer of every request whose subsystem this version does not have. */
export function notOffered(): never {
  throw new Error(notOfferedText());
}

export function notOfferedHandlers<Method extends string>(...methods: Method[]): RequestHandlers<Method> {
  return Object.fromEntries(
    methods.map((method) => [method, notOffered]),
  ) as unknown as RequestHandlers<Method>;
}
