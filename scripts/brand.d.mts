/**
 * Types the build's constants, whose values are JSON text that esbuild's `define` substitutes as
 * code, so strings keep their quotes.
 */
export function buildConstants(): { __BRAND__: string; __VERSION__: string };
