/*
 * Counts requests and tokens per model and UTC day, and serves them as usage, cost and budget
 * reports. Answers are noted in a UsageBook, and the routes read the same book at each request, so
 * a report shows the state of that moment. Costs are fixed at zero; only the usage buckets carry
 * the counted numbers.
 */
import type { Routes } from "../route.ts";

const DAY = 86_400;
const MAX_BUCKETS = 31;

interface Count {
  /** The start of the day in UTC, in seconds. */
  day: number;
  model: string;
  input: number;
  output: number;
  requests: number;
}

/** Counts the answers of this gateway since its start. */
export class UsageBook {
  readonly counts: Count[] = [];

  note(model: string, input: number, output: number): void {
    const now = Math.floor(Date.now() / 1000);
    // Rounds down to midnight UTC: 100000 becomes 86400, because 13600 seconds of that day have
    // passed. The reports find a count by exactly this value.
    const day = now - (now % DAY);
    // There is at most one count for a day and model; later answers add to it.
    let count = this.counts.find((one) => one.day === day && one.model === model);
    if (!count) {
      count = { day, model, input: 0, output: 0, requests: 0 };
      this.counts.push(count);
    }
    count.input += input;
    count.output += output;
    count.requests++;
  }
}

export function usageRoutes(base: string, budgets: string, book: UsageBook): Routes {
  return {
    [`GET ${base}/usage/responses`]: {
      credential: "account",
      answer: ({ url }) => ({ json: dailyUsage(url.searchParams, book) }),
    },
    [`GET ${base}/usage/costs`]: {
      credential: "account",
      answer: ({ url }) => {
        // The book has a row for each day, so the set reduces a model used on several days to one
        // entry.
        const models = [...new Set(book.counts.map(({ model }) => model))];
        const data = models.map((model) => ({ ...ANYBODY, model, cost: 0, cost_nano: "0" }));
        return {
          json: {
            object: "usage.costs",
            ...costs(url.searchParams),
            group_by: ["model"],
            data,
            total_cost_nano: "0",
          },
        };
      },
    },
    [`GET ${budgets}/budgets`]: {
      credential: "account",
      answer: () => ({ json: { object: "list", data: [budget()] } }),
    },
    [`GET ${budgets}/usage/costs`]: {
      credential: "account",
      answer: ({ url }) => ({ json: { ...costs(url.searchParams), group_by: [], data: [] } }),
    },
  };
}

const ANYBODY = { api_key_id: null, team_id: null, external_user_id: null, org_id: null };

/** Everything here is free. */
const costs = (query: URLSearchParams) => ({
  currency: "USD",
  start_time: Number(query.get("start_time")),
  end_time: Number(query.get("end_time")),
  total_cost: 0,
});

function dailyUsage(query: URLSearchParams, { counts }: UsageBook) {
  // A missing, zero or unreadable limit becomes 7, and 100 is cut to 31.
  const limit = Math.min(Number(query.get("limit") ?? 7) || 7, MAX_BUCKETS);
  // The page comes first because it is the next_page of an earlier answer, and a client may repeat
  // its original start_time beside it.
  const asked = Number(query.get("page") ?? query.get("start_time") ?? 0);
  // Buckets must start at midnight to match the day of a count, so a start of 100000 is moved back
  // to 86400.
  const start = asked - (asked % DAY);
  const end = start + limit * DAY;
  // Days that haven't begun are left out, so there can be fewer buckets than the limit. A past day
  // without answers keeps its bucket, with empty results.
  const data = Array.from({ length: limit }, (_, index) => start + index * DAY)
    .filter((day) => day * 1000 <= Date.now())
    .map((day) => ({
      object: "bucket",
      start_time: day,
      end_time: day + DAY,
      results: counts
        .filter((count) => count.day === day)
        .map(({ model, input, output, requests }) => ({
          model,
          input_tokens: input,
          output_tokens: output,
          input_cached_tokens: 0,
          reasoning_tokens: 0,
          num_model_requests: requests,
        })),
    }));
  // Another page exists once the day after this range has begun. From start 0 with limit 7 the end
  // is 604800, which is the first day of the next page.
  const more = end * 1000 <= Date.now();
  return { object: "page", data, has_more: more, next_page: more ? String(end) : null };
}

function budget() {
  // The first seven characters of the ISO form are the year and month in UTC, which fits the
  // monthly period.
  const window = new Date().toISOString().slice(0, 7);
  return {
    id: "practice-budget",
    scope: "user",
    scope_id: "practice-user",
    scope_org_id: null,
    owner: "org",
    period: "monthly",
    limit: 10,
    thresholds: [
      { pct: 80, action: "alert" },
      { pct: 100, action: "block" },
    ],
    alert_webhook_url: null,
    spend: { window, cost_spent: 0, limit: 10, pct: 0, status: "ok" },
  };
}
