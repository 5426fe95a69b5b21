/*
 * Turns a record of members into a subclass of `ClientSDK`. A member with a `declaration` is an
 * endpoint and becomes a prototype method, which passes its own instance as the first argument and
 * unwraps the result, so a failure rejects. Any other member is taken as a class and becomes a
 * getter, which builds the child from the parent's `_options`.
 */
import { ClientSDK } from "./client.ts";
import type { SDKOptions } from "./config.ts";
import type { Endpoint } from "./endpoint.ts";
import { unwrapAsync } from "./result.ts";

type GroupClass = new (options?: SDKOptions) => ClientSDK;
type Members = Readonly<Record<string, Endpoint<never[], unknown> | GroupClass>>;
type Group<M extends Members> = {
  readonly [K in keyof M]: M[K] extends Endpoint<infer A, infer V>
    ? (...args: A) => Promise<V>
    : M[K] extends new (
          ...args: never[]
        ) => infer C
      ? C
      : never;
};

/** The base of a group: a method for each operation, which throws its error, and each group below it, made on first use. */
export function group<M extends Members>(members: M): new (options?: SDKOptions) => ClientSDK & Group<M> {
  class Resource extends ClientSDK {}
  for (const [name, member] of Object.entries(members)) {
    Object.defineProperty(
      Resource.prototype,
      name,
      "declaration" in member ? method(member) : child(name, member),
    );
  }
  return Resource as unknown as new (
    options?: SDKOptions,
  ) => ClientSDK & Group<M>;
}

function method(operation: Endpoint<never[], unknown>): PropertyDescriptor {
  function call(this: ClientSDK, ...args: never[]) {
    return unwrapAsync(operation(this, ...args));
  }
  return { value: Object.assign(call, { declaration: operation.declaration }) };
}

function child(name: string, ChildGroup: GroupClass): PropertyDescriptor {
  return {
    configurable: true,
    get(this: ClientSDK) {
      const value = new ChildGroup(this._options);
      // An own property on the instance hides the prototype's getter, so later reads give the same
      // child. Plain assignment would throw, since the accessor has no setter.
      Object.defineProperty(this, name, { value });
      return value;
    },
  };
}
