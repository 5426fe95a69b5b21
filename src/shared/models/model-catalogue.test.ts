/*
 * Covers how entries from a gateway become model choices: which are kept, how duplicates are
 * merged, in which forms thought levels may be written, and which model is the default. The last
 * test checks a subagent's model and level against such choices. The inputs are plain objects with
 * no shared state, so the tests can run in any order.
 */
import { describe, expect, test } from "vitest";
import {
  assertSubagentModelChoice,
  chatModelChoices,
  defaultChatModelId,
  gatewayThoughtLevels,
} from "./model-catalogue.ts";
import { parseModelThoughtLevels } from "./thought-levels.ts";

const llm = (id: string, further = {}) => ({ id, model_type: "llm", ...further });

test("chat models only, one per id, with what all of its entries promise", () => {
  const data = [
    llm("b", { thoughtLevels: ["low", "high"], supportsImages: true }),
    llm("a", { input_modalities: ["text", "image"] }),
    llm("b", { thoughtLevels: ["high", "max"] }),
    llm("C", { supportsImages: "yes", supports_images: true, input: ["text"] }),
    { id: "embedder", model_type: "embedding" },
    { id: "unknown" },
    llm(""),
    null,
  ];
  // The two entries for "b" share only "high", and one that says nothing about images doesn't
  // cancel the other's true. For "C", "yes" hides supports_images but is no boolean, so input
  // decides. Sorting by locale puts "C" last, where code unit order would put it first.
  expect(chatModelChoices({ data })).toEqual([
    { id: "a", thoughtLevels: [], supportsImages: true },
    { id: "b", thoughtLevels: ["high"], supportsImages: true },
    { id: "C", thoughtLevels: [], supportsImages: false },
  ]);
  expect(chatModelChoices({ data: "none" })).toEqual([]);
});

test.each([
  [true, false, false],
  [undefined, false, false],
  [true, true, true],
])("images %s and %s give %s", (one, other, both) => {
  const [choice] = chatModelChoices({
    data: [llm("m", { supportsImages: one }), llm("m", { supportsImages: other })],
  });
  expect(choice?.supportsImages).toBe(both);
});

describe("thought levels", () => {
  const thinking = { mode: "effort", efforts: ["high", "low"] };
  // One unknown level such as "much" voids the whole list, and thinking is then not consulted. A
  // null passes on to the next field, but a null in the last one still counts as advertised and
  // gives no levels.
  test.each([
    [{ thoughtLevels: ["high", "low", "high"] }, ["low", "high"]],
    [{ thoughtLevels: ["low", "much"], thinking }, []],
    [{ thoughtLevels: null, reasoning_efforts: ["medium"], thinking }, ["medium"]],
    [{ supported_reasoning_efforts: null, thinking }, []],
    [{ thinking }, ["low", "high"]],
    [{ thinking: { ...thinking, effortMap: { low: "low" } } }, ["low", "high"]],
    [{ thinking: { ...thinking, effortMap: { low: "minimal" } } }, []],
    [{ thinking: { ...thinking, effortRouting: {} } }, []],
    [{ thinking: { ...thinking, mode: "budget" } }, []],
  ])("of %j", (record, levels) => expect(gatewayThoughtLevels(record)).toEqual(levels));

  test.each([[["inherit"]], [["low", 1]], ["low"], [undefined]])("%j is no list of levels", (value) => {
    expect(parseModelThoughtLevels(value)).toBeNull();
  });
});

test.each([
  [["b", "quarnel:deepseek-v4-flash", "auto"], "quarnel:deepseek-v4-flash"],
  [["b", "auto", "a"], "auto"],
  [["B", "a"], "a"],
  [[], ""],
])("default of %j", (models, id) => expect(defaultChatModelId(models)).toBe(id));

test("a subagent's model and level must be on offer", () => {
  const choices = [{ id: "m", thoughtLevels: ["low" as const] }];
  for (const level of [undefined, "inherit", "low"]) assertSubagentModelChoice("m", level, choices);
  // "off" is a real level that this model lacks, whereas undefined and "inherit" skip the check.
  // The expected texts are Portuguese, so the process language must be pt-BR here.
  expect(() => assertSubagentModelChoice("m", "off", choices)).toThrow("O modelo m não oferece");
  expect(() => assertSubagentModelChoice("n", undefined, choices)).toThrow("indisponível: n");
});
