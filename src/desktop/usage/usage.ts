/*
 * Answers two requests of the page, one for the tokens of each day and one for the costs of each
 * model, both from the gateway's usage reports. For the daily figures, the local calendar dates
 * are worked out first, then the pages of the report are gathered, and at last the buckets are
 * folded into one entry per date. Costs take a single call and are only summed by model. Fields of
 * an answer pass through small converters that turn missing values into zero, so an incomplete row
 * doesn't stop the page. Nothing is kept between calls.
 */
import type { DesktopAuthSession } from "../../host/account/desktop-auth-session.ts";
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { readGateway } from "../../host/gateway/ask-gateway.ts";
import type { GatewayEndpoint } from "../../host/gateway/gateway-endpoint.ts";
import { friendlyMessage, withRetry } from "../../host/gateway/gateway-error.ts";
import { missingCredential } from "../../host/settings/credential-provider.ts";
import { desktopGatewayEndpoint } from "../../host/settings/desktop-credentials.ts";
import { getDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { USAGE_WINDOW_DAYS, type UsageCosts, type UsageDay } from "../../shared/account/usage-statistics.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { asArray, asNumber, asRecord, asString, type JsonRecord } from "../../shared/text/json-values.ts";

const REQUEST_TIMEOUT_MS = 30_000;
const MAX_PAGES = 5;
/**
 * A request asks for at most this many buckets; a longer window needs further pages.
 */
const MAX_BUCKETS = 31;
/** So many models are listed for each day, those with the most use first. Days and costs still count all of them. */
const MOST_MODELS = 200;

type UsageAuth = Pick<DesktopAuthSession, "checkSession">;

/** What the account has used, for the page that shows it. */
export function usage({ auth }: { auth: UsageAuth }) {
  const requests = {
    "app/stats/daily": async () => {
      // The await has to stay inside the try: a promise returned without it would reject outside,
      // and the page would get no friendly message.
      try {
        return { days: await fetchDailyUsage(auth) };
      } catch (error) {
        return { error: friendlyMessage(error) };
      }
    },
    "app/stats/costs": async () => ({ costs: await fetchUsageCosts().catch(() => null) }),
  } satisfies Requests;
  return { requests } satisfies Subsystem;
}

/** What the account used on each day up to today, the oldest first. */
export async function fetchDailyUsage(
  auth: UsageAuth,
  days = USAGE_WINDOW_DAYS,
  now = new Date(),
): Promise<UsageDay[]> {
  const endpoint = desktopGatewayEndpoint(getDesktopSettings());
  // Ends before the session check and before any request is sent.
  if (!endpoint.credential) throw new Error(missingCredential().message);
  const dates = localDates(days, now);
  const query = {
    start_time: String(startOf(dates)),
    bucket_width: "1d",
    limit: String(Math.min(days + 1, MAX_BUCKETS)),
    group_by: "model",
    user_ids: await userId(auth),
  };

  // Buckets of all pages are gathered first, since foldUsage needs to see two buckets that fall on
  // the same date together.
  const buckets: unknown[] = [];
  let page: string | null = null;
  for (let count = 0; count < MAX_PAGES; count++) {
    // On the first round `page` is null, and spreading null adds no field to the query.
    const answer: JsonRecord = await readUsage(endpoint, "responses", { ...query, ...(page && { page }) });
    buckets.push(...(asArray(answer.data) ?? []));
    // A further page needs both `has_more` and a text in `next_page`; without either, the loop
    // ends. MAX_PAGES bounds it even if the gateway goes on announcing more.
    page = answer.has_more === true ? asString(answer.next_page) : null;
    if (page === null) break;
  }
  return foldUsage(buckets, dates);
}

/** The costs of the models in the same days. */
export async function fetchUsageCosts(days = USAGE_WINDOW_DAYS, now = new Date()): Promise<UsageCosts> {
  const answer = await readUsage(desktopGatewayEndpoint(getDesktopSettings()), "costs", {
    start_time: String(startOf(localDates(days, now))),
    end_time: String(Math.floor(now.getTime() / 1000)),
    group_by: "model",
  });
  // The same model may come in several rows, so costs are added up by name before they are sorted
  // and cut. The total is the gateway's own figure, not the sum of this list.
  const costs = new Map<string, number>();
  for (const row of records(answer.data)) {
    const model = modelOf(row);
    costs.set(model, (costs.get(model) ?? 0) + decimal(row.cost));
  }
  return {
    totalCost: decimal(answer.total_cost),
    currency: asString(answer.currency),
    perModel: [...costs]
      .map(([model, cost]) => ({ model, cost }))
      .sort((left, right) => right.cost - left.cost || inPlainOrder(left.model, right.model))
      .slice(0, MOST_MODELS),
  };
}

/**
 * The id in the settings spares a check of the session. Without one the session is asked, and its
 * failure ends the daily report.
 */
async function userId(auth: UsageAuth): Promise<string> {
  const stored = getDesktopSettings().sessionUser?.id;
  if (stored) return stored;
  const check = await auth.checkSession();
  if (!check.ok) throw new Error(check.failure.message);
  if (check.user.id) return check.user.id;
  throw new Error(t("Não foi possível validar a sessão.", "Couldn't validate the session."));
}

function readUsage(
  endpoint: GatewayEndpoint,
  report: "responses" | "costs",
  query: Record<string, string>,
): Promise<JsonRecord> {
  const url = `${endpoint.baseUrl}/usage/${report}?${new URLSearchParams(query)}`;
  // The timeout is made inside the callback, so each attempt gets its own 30 seconds instead of a
  // signal that has already run out.
  return withRetry(() => readGateway(endpoint, url, { signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) }));
}

/** The calendar dates of the last days, as in "2024-03-09", the oldest first. */
function localDates(days: number, now: Date): string[] {
  // Zero or fewer days still give one date, today, so that startOf has a first date to work with.
  return Array.from({ length: Math.max(1, days) }, (_, index) => {
    // Counts by calendar day instead of by 24 hours, so a clock change neither skips nor repeats a
    // date. Seven days up to 2 March 2024 begin with day 2 - 6 = -4 of March, which Date turns
    // into 25 February.
    const day = new Date(now.getFullYear(), now.getMonth(), now.getDate() - (Math.max(1, days) - 1 - index));
    return dateText(day.getFullYear(), day.getMonth(), day.getDate());
  });
}

/**
 * The gateway counts by days of UTC, the person lives by local ones: both are matched by their calendar date, so the
 * window starts when the first date starts in UTC.
 */
const startOf = ([first = ""]: string[]) => Date.parse(`${first}T00:00:00Z`) / 1000;

function foldUsage(buckets: unknown[], dates: string[]): UsageDay[] {
  // One entry per date is made beforehand, in order: a day without use stays in the answer with
  // zeros, and the Map keeps the oldest first.
  const days = new Map(dates.map((date) => [date, { day: emptyDay(date), models: new Map() as Models }]));
  // In the evening in America, the gateway's next day has already begun: that counts for today.
  const today = startOf(dates.slice(-1));
  for (const bucket of records(buckets)) {
    // With 2024-03-09 as the last date, a bucket that starts at 2024-03-10T00:00Z is pulled back
    // to 03-09. A bucket without a start counts as 1970, finds no date and is left out.
    const start = new Date(Math.min(count(bucket.start_time), today) * 1000);
    const found = days.get(dateText(start.getUTCFullYear(), start.getUTCMonth(), start.getUTCDate()));
    if (found) for (const result of records(bucket.results)) addResult(found.day, found.models, result);
  }
  return [...days.values()].map(({ day, models }) => ({
    ...day,
    perModel: [...models.values()]
      .sort((left, right) => right.tokens - left.tokens || inPlainOrder(left.model, right.model))
      .slice(0, MOST_MODELS),
  }));
}

type Models = Map<string, UsageDay["perModel"][number]>;

/**
 * Adds one row to the day and to its model, changing both in place. Cached and reasoning tokens
 * are counted for the day only; a model's tokens are input plus output.
 */
function addResult(day: UsageDay, models: Models, result: JsonRecord): void {
  const input = count(result.input_tokens);
  const output = count(result.output_tokens);
  const requests = count(result.num_model_requests);
  day.inputTokens += input;
  day.outputTokens += output;
  day.cachedTokens += count(result.input_cached_tokens);
  day.reasoningTokens += count(result.reasoning_tokens);
  day.requests += requests;
  const name = modelOf(result);
  const model = models.get(name) ?? { model: name, tokens: 0, requests: 0 };
  model.tokens += input + output;
  model.requests += requests;
  models.set(name, model);
}

const emptyDay = (date: string): UsageDay => ({
  date,
  inputTokens: 0,
  outputTokens: 0,
  cachedTokens: 0,
  reasoningTokens: 0,
  requests: 0,
  perModel: [],
});

/**
 * Anything but a list becomes an empty one, and entries that aren't records are dropped.
 */
const records = (value: unknown) => (asArray(value) ?? []).map(asRecord).filter((record) => record !== null);

const modelOf = (row: JsonRecord) => asString(row.model) ?? t("desconhecido", "unknown");

const count = (value: unknown) => Math.trunc(asNumber(value) ?? 0);

/** A number, or a text that holds one. */
const decimal = (value: unknown) => asNumber(typeof value === "string" ? Number(value) : value) ?? 0;

/**
 * `month` counts from 0, as Date gives it: 2024, 2, 9 becomes "2024-03-09".
 */
const dateText = (year: number, month: number, day: number) =>
  `${String(year).padStart(4, "0")}-${String(month + 1).padStart(2, "0")}-${String(day).padStart(2, "0")}`;

/**
 * Compares by character codes, whatever the language of the system, so models with equal use keep
 * the same order everywhere.
 */
const inPlainOrder = (left: string, right: string) => (left < right ? -1 : Number(left > right));
