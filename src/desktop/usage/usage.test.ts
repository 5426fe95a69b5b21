/*
 * Checks how usage and costs are read from the gateway and turned into totals by day and by model.
 * A test first queues the gateway's answers with `gateway.play`, then calls the code and compares
 * the result or the requests sent. The gateway's address and the user come from a settings file
 * that `signIn` writes, so it has to run before a fetch. After each test the gateway must have no
 * complaints.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import { installSessionCredentials } from "../../host/settings/desktop-credentials.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { fetchDailyUsage, fetchUsageCosts, usage } from "./usage.ts";

const auth = { checkSession: async () => ({ ok: true as const, user: { id: "", email: "", name: "" } }) };
/**
 * Months count from 0, so this is 10 March, 15:00 in the local time zone.
 */
const now = new Date(2024, 2, 10, 15);

let gateway: Gateway;
let root: string;
beforeEach(async () => {
  setLanguage("en");
  gateway = await startGateway();
  root = temporaryStore();
  signIn({ id: "u1", email: "", name: "" });
});
afterEach(async () => {
  expect(gateway.complaints).toEqual([]);
  await gateway.close();
});

function signIn(sessionUser: object | null): void {
  const settings = { baseUrl: gateway.baseUrl, apiKey: "not-a-key", language: "en", sessionUser };
  writeFileSync(join(root, "settings.json"), JSON.stringify(settings));
}

const utc = (date: string) => Date.parse(`${date}T00:00:00Z`) / 1000;

test("usage falls on the dates of the person's calendar, page by page", async () => {
  // On 8 March the two results give 10 + 20 = 30 input and 5 + 5 = 10 output tokens. Model b comes
  // first with 20 + 5 = 25 against 15. The bucket at time 0 lies outside the three days and is
  // dropped.
  const result = { model: "a", input_tokens: 10, output_tokens: 5, num_model_requests: 2 };
  const buckets = [
    { start_time: utc("2024-03-08"), results: [result, { ...result, model: "b", input_tokens: 20 }] },
    { start_time: 0, results: [result] },
  ];
  // Without a model the tokens go to "unknown", and this count that comes as text is taken as 0.
  const today = { start_time: utc("2024-03-10"), results: [{ output_tokens: 1, reasoning_tokens: "9" }] };
  const route = "/usage/responses";
  gateway.play({ route, body: { data: buckets, has_more: true, next_page: "next" } });
  gateway.play({ route, body: { data: [today], has_more: false, next_page: "more" } });

  const empty = { cachedTokens: 0, reasoningTokens: 0 };
  expect(await fetchDailyUsage(auth, 3, now)).toEqual([
    {
      ...empty,
      date: "2024-03-08",
      inputTokens: 30,
      outputTokens: 10,
      requests: 4,
      perModel: [
        { model: "b", tokens: 25, requests: 2 },
        { model: "a", tokens: 15, requests: 2 },
      ],
    },
    { ...empty, date: "2024-03-09", inputTokens: 0, outputTokens: 0, requests: 0, perModel: [] },
    {
      ...empty,
      date: "2024-03-10",
      inputTokens: 0,
      outputTokens: 1,
      requests: 0,
      perModel: [{ model: "unknown", tokens: 1, requests: 0 }],
    },
  ]);
  const [first, second] = gateway.requests.map(({ url }) => Object.fromEntries(url.searchParams));
  // The limit is one bucket more than the three days asked for, which leaves room for a gateway
  // day that begins before the person's own day ends.
  const query = { bucket_width: "1d", limit: "4", group_by: "model", user_ids: "u1" };
  expect(first).toEqual({ ...query, start_time: String(utc("2024-03-08")) });
  expect(second?.page).toBe("next");
});

test("what is used in the evening, when the gateway's next day has begun, counts for today", async () => {
  const results = [{ model: "a", input_tokens: 10, num_model_requests: 2 }];
  // The bucket of 11 March lies ahead of the person's date, so it is added to 10 March, the last
  // day shown.
  gateway.play({ route: "/usage/responses", body: { data: [{ start_time: utc("2024-03-11"), results }] } });
  expect((await fetchDailyUsage(auth, 3, now)).at(-1)).toMatchObject({ date: "2024-03-10", requests: 2 });
});

test("a gateway that names thousands of models holds up neither the host nor the page", async () => {
  const perPage = 40_000;
  for (const page of ["a", "b", "c", "d", "e"]) {
    const results = Array.from({ length: perPage }, (_, n) => ({ model: `${page}${n}`, input_tokens: n }));
    const data = [{ start_time: utc("2024-03-10"), results }];
    gateway.play({ route: "/usage/responses", body: { data, has_more: true, next_page: page } });
  }
  const today = (await fetchDailyUsage(auth, 3, now)).at(-1);
  // Each page sums 0 to 39,999, which is 799,980,000, and the five make 3,999,900,000. The total
  // therefore covers models that the shortened list leaves out.
  expect(today?.inputTokens).toBe((5 * perPage * (perPage - 1)) / 2);
  // Five models tie at 39,999 tokens, and the one read first leads.
  expect(today?.perModel[0]).toMatchObject({ model: "a39999" });
  expect(today?.perModel.length).toBeLessThan(1000);
});

test("no more than five pages are read", async () => {
  // Nine answers are ready and each announces another page, so only the limit can end the reading.
  gateway.play({ route: "/usage/responses", times: 9, body: { has_more: true, next_page: "next" } });
  await fetchDailyUsage(auth, 30, now);
  expect(gateway.requests).toHaveLength(5);
});

test("costs are summed by model, decimal texts included", async () => {
  // Model a adds up to 0.5 + 1 = 1.5, and a cost that isn't a number counts as 0.
  const data = [
    { model: "a", cost: "0.5" },
    { model: "b", cost: 2 },
    { model: "a", cost: 1 },
    { cost: "free" },
  ];
  gateway.play({ route: "/usage/costs", body: { data, total_cost: "3.5", currency: "" } });
  expect(await fetchUsageCosts(30, now)).toEqual({
    totalCost: 3.5,
    currency: null,
    perModel: [
      { model: "b", cost: 2 },
      { model: "a", cost: 1.5 },
      { model: "unknown", cost: 0 },
    ],
  });
});

test("a failure is answered in words, and a refused credential is reported", async () => {
  const markExpired = vi.fn();
  installSessionCredentials({ markExpired });
  const { requests } = usage({ auth });
  gateway.play({ route: "/usage/responses", status: 401, body: {} });
  expect(await requests["app/stats/daily"]()).toEqual({
    error: expect.stringContaining("session isn't authorized"),
  });
  expect(markExpired).toHaveBeenCalledWith(expect.objectContaining({ baseUrl: gateway.baseUrl }));
  // Costs that can't be read become null without an error text, unlike daily usage.
  gateway.play({ route: "/usage/costs", status: 400, body: {} });
  expect(await requests["app/stats/costs"]()).toEqual({ costs: null });
  // `checkSession` still succeeds, so the refusal comes from the missing user in the settings.
  signIn(null);
  expect(await requests["app/stats/daily"]()).toEqual({ error: "Couldn't validate the session." });
});
