/*
 * Checks the way from a gateway's answer to the budget summary. The first group calls the parsing,
 * ranking and address functions directly. The second reads from a local gateway through a settings
 * file in a temporary folder, and counts the requests that arrive to tell a cached answer from a
 * new read.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { setLogSink } from "../diagnostics/log.ts";
import { temporaryStore } from "../files/temporary-folder.fixture.ts";
import { gatewayEndpoint } from "../settings/credential-provider.ts";
import { saveApiKey } from "../settings/host-settings.ts";
import { readBudgetSummary } from "./budget-cache.ts";
import { budgetingBaseUrl, fetchBudgetSummary, parseBudgets, summarizeBudgets } from "./budget-client.ts";

/**
 * Valid as it stands, so each test states only what it changes. It has no spending unless that is
 * added.
 */
const row = (changes: object) => ({ id: "b", scope: "user", period: "monthly", limit: 50, ...changes });

describe("an answer", () => {
  test("gives the spending its missing numbers, and drops what can't be read", () => {
    // The first row takes its limit from the budget, 12.5 of 50 being 25 percent, and loses the
    // threshold with the unknown action. The last two are dropped, for their period and for a
    // limit that is text.
    const data = [
      row({
        spend: { cost_spent: 12.5 },
        thresholds: [
          { pct: 80, action: "warn" },
          { pct: 90, action: "block" },
        ],
      }),
      row({ spend: { cost_spent: 5, limit: 0 } }),
      row({ period: "yearly" }),
      row({ limit: "50" }),
    ];
    const [first, second, ...others] = parseBudgets({ data });
    expect(first).toMatchObject({
      spend: { limit: 50, pct: 25 },
      thresholds: [{ pct: 90, action: "block" }],
    });
    expect(second?.spend?.pct).toBe(0);
    expect(others).toEqual([]);
  });

  // Each case lists id, percentage, status and scope. Blocking at 50 beats 95; among blocking ones
  // 120 beats 80 in spite of the scope; at equal 80 the ranks are 4, 2 and 0, so "user" wins.
  test.each([
    [
      "what blocks",
      [
        ["a", 95, "ok", "user"],
        ["b", 50, "blocked", "org"],
      ],
      "b",
    ],
    [
      "what is spent most",
      [
        ["a", 80, "blocked", "user"],
        ["b", 120, "blocked", "org"],
      ],
      "b",
    ],
    [
      "the person's own",
      [
        ["a", 80, "ok", "galaxy"],
        ["b", 80, "ok", "team"],
        ["c", 80, "ok", "user"],
      ],
      "c",
    ],
  ])("puts first %s", (_, spent, expected) => {
    // The given percentage must win over the computed one, which would be 2 for every row.
    const rows = spent.map(([id, pct, status, scope]) =>
      row({ id, scope, spend: { cost_spent: 1, pct, status } }),
    );
    // The added row has no spending and must not affect the choice.
    expect(summarizeBudgets(parseBudgets({ data: [...rows, row({ id: "none" })] })).primary?.id).toBe(
      expected,
    );
  });

  test("are so many as a window can draw", () => {
    const rows = Array.from({ length: 5000 }, (_, number) => row({ id: `b${number}` }));
    expect(summarizeBudgets(parseBudgets({ data: rows })).budgets).toHaveLength(500);
  });

  test.each([
    ["https://g.example/api/v1/llm//", "https://g.example/api/v1/budgeting"],
    ["https://g.example/other", "https://g.example/api/v1/budgeting"],
  ])("comes for %s from %s", (baseUrl, root) => expect(budgetingBaseUrl(baseUrl)).toBe(root));
});

describe("reading", () => {
  let folder: string;
  let gateway: Gateway;
  // Leaves out the currency request that goes with each read.
  const reads = () => gateway.requests.filter(({ path }) => path.endsWith("/budgets")).length;

  // The gateway has to run before its address can be written to the settings.
  beforeEach(async () => {
    folder = temporaryStore();
    setLanguage("en");
    setLogSink(() => {});
    gateway = await startGateway();
    writeFileSync(join(folder, "settings.json"), JSON.stringify({ baseUrl: gateway.baseUrl, apiKey: "k" }));
  });

  // The complaints are checked last, so a failed expectation doesn't keep the gateway open or the
  // language changed.
  afterEach(async () => {
    await gateway.close();
    setLanguage("pt-BR");
    setLogSink();
    expect(gateway.complaints).toEqual([]);
  });

  test("answers the budgets with their currency, and without it when only that fails", async () => {
    expect(await fetchBudgetSummary(gatewayEndpoint())).toMatchObject({
      currency: "USD",
      primary: { id: "practice-budget" },
    });
    gateway.play({ route: "/usage/costs", status: 500 });
    expect((await fetchBudgetSummary(gatewayEndpoint())).currency).toBeUndefined();
  });

  test("fails when nothing of the answer can be read", async () => {
    // One row without any required field: the list isn't empty, yet nothing in it is readable.
    gateway.play({ route: "/budgets", body: { data: [{}] } });
    await expect(fetchBudgetSummary(gatewayEndpoint())).rejects.toThrow("Invalid budget response.");
  });

  test("shares a read, keeps its outcome for a minute, and forgets it with the credential", async () => {
    gateway.play({ route: "/budgets", status: 500 });
    // The forced call skips the cache but still joins the running read of the same key, hence one
    // request for both.
    expect(await Promise.all([readBudgetSummary(), readBudgetSummary(true)])).toEqual([null, null]);
    // A failure is kept like any other outcome, so this asks nothing.
    expect(await readBudgetSummary()).toBeNull();
    expect(reads()).toBe(1);
    // Forcing reads again and stores the result at time 0, from which the next steps count.
    expect(await readBudgetSummary(true, 0)).not.toBeNull();
    expect(await readBudgetSummary(false, 59_999)).not.toBeNull();
    expect(reads()).toBe(2);
    // At exactly 60,000 the entry is too old, since its age must be below the limit.
    await readBudgetSummary(false, 60_000);
    expect(reads()).toBe(3);
    // The clock was set back.
    await readBudgetSummary(false, -60_000);
    // The age is an absolute difference, here 120,000, so an entry from the future doesn't stay
    // valid.
    expect(reads()).toBe(4);

    // The read has taken its key before the credential changes. When it ends, the keys differ, so
    // its result is discarded and the next call reads anew.
    const overtaken = readBudgetSummary(true);
    saveApiKey("another");
    expect(await overtaken).toBeNull();
    expect(await readBudgetSummary()).not.toBeNull();
  });
});
