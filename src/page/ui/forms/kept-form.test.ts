/*
 * Checks what is stored of a form and how it is laid over the saved fields later. Each test makes
 * the stored part with `keptOf`, then applies it with `withKept`, often to fields saved anew
 * meanwhile.
 */
import { expect, test } from "vitest";
import { keptOf, withKept } from "./kept-form.ts";

test("an unsaved change comes back alone; all else follows what was saved meanwhile", () => {
  const saved = { prompt: "Delete the logs", enabled: true, limits: { turns: 5, minutes: 1 } };
  // Of `limits` only `turns: 9` is stored, so the later `minutes: 2` is not overwritten by the old
  // 1.
  const kept = keptOf({ ...saved, prompt: "Delete old logs", limits: { turns: 9, minutes: 1 } }, saved, []);
  expect(withKept({ ...saved, enabled: false, limits: { turns: 5, minutes: 2 } }, kept ?? {})).toEqual({
    prompt: "Delete old logs",
    enabled: false,
    limits: { turns: 9, minutes: 2 },
  });
  expect(keptOf({ ...saved }, saved, [])).toBeUndefined();
});

test("a new task stays with the project for which it was begun", () => {
  const begun = { prompt: "", project: "/shop" };
  const kept = keptOf({ ...begun, prompt: "Delete the logs" }, begun, [], ["project"]);
  expect(withKept({ prompt: "", project: "/blog" }, kept ?? {})).toEqual({
    prompt: "Delete the logs",
    project: "/shop",
  });
});

test("a key that was typed for one address never comes back for another", () => {
  const saved = { url: "https://old.example", key: "" };
  const kept = keptOf({ ...saved, key: "s3cret" }, saved, ["key"]);
  expect(kept?.form).toEqual({});
  expect(withKept(saved, kept ?? {})).toEqual({ ...saved, key: "s3cret" });
  // Secrets are stored with the saved fields as JSON; the new address makes that differ, so the
  // key is dropped.
  const replaced = { ...saved, url: "https://new.example" };
  expect(withKept(replaced, kept ?? {})).toEqual(replaced);
});
