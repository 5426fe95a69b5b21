/**
 * Control characters except tabs and line breaks, and marks that change a text's direction so that it reads
 * differently.
 */
export const UNSAFE_TEXT =
  /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/;

const ALL_UNSAFE = new RegExp(UNSAFE_TEXT.source, "g");

export const withoutUnsafe = (text: string) => text.replace(ALL_UNSAFE, "");
