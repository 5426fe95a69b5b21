import { t } from "../../shared/language/ui-language.ts";
import type { RequestHandler } from "./bridge-services.ts";

/** The one answer of every request whose subsystem this version does not have. */
export function notOffered(): never {
  throw new Error(
    t(
      "Este recurso ainda não está disponível nesta versão.",
      "This feature is not available in this version yet.",
    ),
  );
}

export function notOfferedHandlers<Method extends string>(
  ...methods: Method[]
): Record<Method, RequestHandler> {
  return Object.fromEntries(methods.map((method) => [method, notOffered])) as unknown as Record<
    Method,
    RequestHandler
  >;
}
