// Functions that exist in every JavaScript engine that runs this code, but are not part of the language.
declare class TextEncoder {
  encode(text?: string): Uint8Array;
}
declare class TextDecoder {
  /**
   * `ignoreBOM: true` keeps a leading byte order mark in the decoded text; without it, `cutUtf8`
   * would lose that character.
   */
  constructor(label?: string, options?: { fatal?: boolean; ignoreBOM?: boolean });
  /**
   * With `stream: true`, an incomplete character at the end is held back instead of becoming
   * U+FFFD, so `cutUtf8` can cut the bytes anywhere.
   */
  decode(bytes?: Uint8Array, options?: { stream?: boolean }): string;
}
declare class URL {
  /**
   * Throws when the text is no valid URL; `parseUrl` turns that into null.
   */
  constructor(url: string, base?: string | URL);
  hash: string;
  host: string;
  hostname: string;
  href: string;
  readonly origin: string;
  password: string;
  pathname: string;
  port: string;
  protocol: string;
  search: string;
  username: string;
  toString(): string;
}
interface AbortSignal {
  readonly aborted: boolean;
  readonly reason: unknown;
  addEventListener(type: "abort", listener: () => void, options?: { once?: boolean }): void;
  removeEventListener(type: "abort", listener: () => void): void;
}
declare const console: { error(...parts: unknown[]): void };
declare function structuredClone<T>(value: T): T;
declare function queueMicrotask(callback: () => void): void;
