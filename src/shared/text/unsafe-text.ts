/**
 * Control characters except tabs and line breaks, and marks that change a text's direction so that it reads
 * differently.
 */
export const UNSAFE_TEXT =
  /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/;

const ALL_UNSAFE = new RegExp(UNSAFE_TEXT.source, "g");

export const withoutUnsafe = (text: string) => text.replace(ALL_UNSAFE, "");

/** Letters that nobody sees and models read. Some flags end with such letters. */
const UNSEEN_LETTERS = /(\u{1f3f4}[\u{e0030}-\u{e007a}]{3,6}\u{e007f})|[\u{e0000}-\u{e007f}]+/gu;

export const withoutUnseenLetters = (text: string) => text.replace(UNSEEN_LETTERS, "$1");
