/*
 * Checks the search of a conversation, the way back from a stored hit to a match, and the notes on
 * drawn elements. Most cases share one small conversation, whose matches are written as short
 * strings of turn, kind and number. The modules run without a page here, so an element is replaced
 * by a plain object.
 */
import { expect, test } from "vitest";
import type { TranscriptHit } from "../../../../shared/sessions/session-search.ts";
import type { TimelineItem } from "../../../../shared/timeline/timeline-item.ts";
import type { Found } from "../../../store/session/session.ts";
import { type ToolItem, turnsOf } from "../../../store/session/turn.ts";
import { argumentsText } from "../timeline/steps/step-text.ts";
import { drawnAs, elementOf } from "./places.ts";
import { createSearch, placeOfHit } from "./search.ts";

const user = (turnIndex: number, text: string): TimelineItem => ({
  kind: "user",
  text,
  partId: `u${turnIndex}`,
  turnIndex,
});
/**
 * The text doubles as the id, so two answers in one conversation need different texts.
 */
const answer = (text: string): TimelineItem => ({ kind: "assistant", text, partId: text });
const tool = (name: string, args: Record<string, unknown>, output: string): TimelineItem => ({
  kind: "tool",
  partId: name,
  tool: { callId: name, name, args, output },
});

/**
 * The raw text of the first answer has "ordem" twice, in bold and in the address of the link, yet
 * one match is expected: addresses aren't read. For the same reason "s9" and "example.com" find
 * nothing.
 */
const turns = turnsOf([
  user(0, "Corrija [#Relatório](#session:s9)"),
  answer("A **ordem** dos eventos em `take()` muda; veja [a fila](https://example.com/ordem)."),
  tool("bash", { command: "npm test" }, "erro: ordem\nerro: fila"),
  // Two turns that are not shown came in between.
  user(3, "E a ordem?"),
  answer("Ordem certa, a ordem de chegada."),
  // As a Mac writes the names of files.
  answer("análise.ipynb".normalize("NFD")),
]);
const search = createSearch();
const find = (query: string) => search(turns, query, "/project");
/**
 * The number counts from 0 within each item, so "3 answer 1" is the second match in one answer,
 * not a match in the second answer.
 */
const shown = ({ turn, item, nth }: Found) => `${turn.request?.turnIndex} ${item?.kind ?? "request"} ${nth}`;

test.each([
  ["relatorio", ["0 request 0"]],
  ["s9", []],
  ["A ordem dos", ["0 answer 0"]],
  ["em take() muda", ["0 answer 0"]],
  ["example.com", []],
  ["npm TEST", ["0 tool 0"]],
  // A step is one match, however often its output contains the text.
  ["erro", ["0 tool 0"]],
  ["ordem", ["0 answer 0", "0 tool 0", "3 request 0", "3 answer 0", "3 answer 1"]],
  ["Análise", ["3 answer 0"]],
  ["  ", []],
  ["**", ["0 answer 0", "0 answer 1"]],
])("%j is found in what one reads", (query, places) => {
  expect(find(query).map(shown)).toEqual(places);
});

test("neither a letter that is everywhere nor deeply nested arguments are too much", () => {
  let args: Record<string, unknown> = { id: "alvo" };
  for (let level = 0; level < 1000; level++) args = { a: args };
  const long = turnsOf([user(0, "Oi"), answer("x ".repeat(150_000)), tool("mcp__notas_ler", args, "fim")]);
  expect(search(long, "x", "/project")).toHaveLength(150_000);
  expect(search(long, "fim", "/project")).toHaveLength(1);
  // Indented by two spaces per level, a thousand nested objects would take about two million
  // characters for the spaces alone, so the text has to be cut short.
  expect(argumentsText(long[0]?.items.peek().at(-1) as ToolItem).length).toBeLessThan(150_000);
});

test("a hit is found again by its words, its number decides only between equals", () => {
  const hit: TranscriptHit = {
    sessionId: "s",
    messageId: "",
    title: "",
    cwd: "",
    role: "assistant",
    at: 0,
    turnIndex: 0,
    snippet: "Ordem certa, a **ordem**…",
    offset: 0,
    length: 5,
  };
  const found = find("ordem");
  const place = (changed: Partial<TranscriptHit>) => {
    const one = found[placeOfHit(found, { ...hit, ...changed })];
    return one && shown(one);
  };
  // The hit names turn 0, but its words stand in turn 3, and the words win.
  expect(place({})).toBe("3 answer 0");
  expect(place({ role: "user", snippet: "ordem?", turnIndex: 1 })).toBe("3 request 0");
  // No match has these words, so the turn number decides and its first match is taken, even though
  // the role differs.
  expect(place({ snippet: "words of no one", turnIndex: 3 })).toBe("3 request 0");
  expect(placeOfHit([], hit)).toBe(-1);
});

test("a text that is no longer drawn does not hold what it was drawn as", () => {
  const item = turnsOf([answer("Yes.")])[0]?.items.value[0];
  if (!item) throw new Error("There is no text.");
  // `elementOf` looks at nothing but `isConnected`, so this is enough of an element.
  const element = { isConnected: true } as HTMLElement;
  drawnAs(item)(element);
  expect(elementOf(item)).toBe(element);
  // A ref is called with null when its element is removed. The object still claims to be
  // connected, so the missing result below proves that the entry was deleted.
  drawnAs(item)(null);
  expect(elementOf(item)).toBeUndefined();
});
