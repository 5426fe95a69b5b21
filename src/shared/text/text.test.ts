/*
 * Covers the interface language and the text helpers, some of whose messages depend on it. The
 * chosen language is shared state that outlives a test, so it is set back to Portuguese after each
 * one, and tests that expect English messages select it first.
 */
import { afterEach, describe, expect, test } from "vitest";
import { getLanguage, setLanguage, t } from "../language/ui-language.ts";
import { errorMessage, httpStatusMessage } from "./error-message.ts";
import { capDetail, truncate } from "./output-caps.ts";
import { slugify } from "./slug.ts";

afterEach(() => setLanguage("pt-BR"));

describe("language", () => {
  test("Portuguese until told otherwise, and again for a language that does not exist", () => {
    expect(t("oi", "hi")).toBe("oi");
    setLanguage("en");
    expect(t("oi", "hi")).toBe("hi");
    setLanguage("fr");
    expect(t("oi", "hi")).toBe("oi");
  });

  test("a state of another version is ignored, then replaced", () => {
    const slot = Symbol.for("vorq-code.shared.i18n-state");
    // The planted state is frozen, so the later switch to English cannot work by changing it in
    // place.
    Object.defineProperty(globalThis, slot, {
      value: Object.freeze({ version: 2, language: "en" }),
      configurable: true,
      writable: true,
    });
    expect(getLanguage()).toBe("pt-BR");
    setLanguage("en");
    expect(getLanguage()).toBe("en");
  });
});

// `!?` first becomes `-`, which the trimming of outer hyphens and dots then removes.
test.each([
  ["  Meu Projeto (beta)! ", "Meu-Projeto-beta"],
  ["--.x.--", "x"],
  ["!?", ""],
  ["árvore_日本.1", "árvore_日本.1"],
])("slug of %j", (text, slug) => expect(slugify(text)).toBe(slug));

test("caps keep what fits and count what does not", () => {
  setLanguage("en");
  expect(truncate("a".repeat(16_000))).toHaveLength(16_000);
  // The 16,001 characters are one over the limit; each end keeps 8,000, so just the `-` is lost.
  expect(truncate(`${"a".repeat(8000)}-${"b".repeat(8000)}`)).toMatch(
    /^a{8000}\n\n\[\.\.\. output truncated: 1 characters omitted \.\.\.\]\n\nb{8000}$/,
  );
  expect(capDetail("a".repeat(48_005))).toMatch(/^a{48000}\n\[\.\.\. content truncated: 5 characters/);
});

test("messages", () => {
  setLanguage("en");
  for (const nothing of [new Error(""), "", 7, null]) expect(errorMessage(nothing)).toBe("Unknown error.");
  // An aggregate without a message of its own is answered with that of its first error.
  expect(errorMessage(new AggregateError([new Error("refused"), new Error("late")]))).toBe("refused");
  expect(errorMessage(new Error("ENOSPC: no space left on device, write"))).toBe("The disk is full.");
  // As a remote host may say why it refuses to be connected.
  expect(errorMessage(new Error("กขค".repeat(1_000_000)))).toHaveLength(70_000);
  expect(httpStatusMessage(403)).toBe(httpStatusMessage(401));
  // 499 is the last status with the general message; from 500 on, the text speaks of a server
  // error.
  expect(httpStatusMessage(499)).toBe("Request failed (499).");
});
