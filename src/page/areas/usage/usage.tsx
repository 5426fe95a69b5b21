/*
 * Shows what the account may spend and what it has used in the last days. Usage asks the host for
 * budgets, daily figures and costs separately, so each part appears as soon as its own answer is
 * there, and one failure doesn't hold back the others. Budget draws one limit as a gauge; Days
 * adds up and plots the daily figures and hands them on to Models, which regroups them by model.
 * Costs are optional throughout: without them the cost total and the cost column are left out.
 */
import { useEffect, useState } from "preact/hooks";
import type { BudgetEntry, BudgetSummary } from "../../../shared/account/budget-summary.ts";
import type { UsageCosts, UsageDay } from "../../../shared/account/usage-statistics.ts";
import { formatTokens } from "../../../shared/activity-texts/number-texts.ts";
import { numberText } from "../../language.ts";
import { SignInButton } from "../../pieces/sign-in-button.tsx";
import { isSignedIn } from "../../store/account/settings.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { Mark } from "../../ui/mark.tsx";
import { moneyText, percentText } from "../../words/amounts.ts";
import { dateText } from "../../words/times.ts";
import { texts } from "./texts.ts";
import "./usage.css";

/** The account's budget and usage. */
export default function Usage() {
  const { host, settings } = useWorkbench();
  // Undefined means no answer yet, null that the host could not read the budgets. Only null brings
  // up the message about the service, so it doesn't flash while loading.
  const [summary, setSummary] = useState<BudgetSummary | null>();
  // Undefined while the request is under way; after that the key that is present, "days" or
  // "error", decides what is rendered.
  const [daily, setDaily] = useState<{ days: UsageDay[] } | { error: string }>();
  const [costs, setCosts] = useState<UsageCosts | null>(null);
  const { hasSession } = settings.current.value;
  // Runs when the page opens and again from the retry button. Only the daily figures are cleared,
  // which takes the old error away at once; budgets and costs stay visible until new answers
  // replace them.
  const read = () => {
    setDaily(undefined);
    // If the host can't read these, it answers null or the reason.
    const budgets = host.request("budgets/get", { force: true });
    void budgets.then((answer) => setSummary(answer.summary), console.error);
    void host.request("app/stats/daily").then(setDaily, console.error);
    void host.request("app/stats/costs").then((answer) => setCosts(answer.costs), console.error);
  };
  // The empty list makes this run once per mount. Reading returns nothing, so there is no cleanup.
  useEffect(read, []);
  return (
    <div class="usage">
      {(summary || isSignedIn(settings.current.value)) && <h2>{texts.budgets()}</h2>}
      {summary?.budgets.map((budget) => (
        <Budget key={budget.id} budget={budget} currency={summary.currency} />
      ))}
      {summary && summary.budgets.length === 0 && <p class="dim">{texts.noBudgets()}</p>}
      {summary === null && isSignedIn(settings.current.value) && <p class="dim">{texts.noAnswer()}</p>}
      <h2>{texts.days()}</h2>
      {daily && "error" in daily && !hasSession && (
        <div class="field">
          <span>{texts.needsAccount()}</span>
          <SignInButton isQuiet />
        </div>
      )}
      {daily && "error" in daily && hasSession && (
        <div class="problem" role="alert">
          <p>{daily.error}</p>
          <button type="button" class="button" onClick={read}>
            {texts.tryAgain()}
          </button>
        </div>
      )}
      {daily && "days" in daily && <Days days={daily.days} costs={costs} />}
    </div>
  );
}

/**
 * The gauge stops at full width while the number beside it doesn't: at 130 % the bar is 100 % wide
 * and the text still gets 130. A budget without spending data shows 0 % and the text for nothing
 * spent.
 */
function Budget({ budget, currency }: { budget: BudgetEntry; currency: string | undefined }) {
  const { scope, period, limit, thresholds, spend } = budget;
  const isBlocked = spend?.status === "blocked";
  // Only the first alert threshold is marked on the gauge and named below it, even if there are
  // several.
  const warning = thresholds.find(({ action }) => action === "alert");
  // The currency is passed for the limit only, so the spent amount is formatted without one. Stays
  // undefined when there is no spending data.
  const amounts = spend && texts.spent(moneyText(spend.costSpent), moneyText(limit, currency));
  // A blocked budget has spending data by definition, so the empty fallback only satisfies the
  // type.
  const state = isBlocked ? texts.blocked(amounts ?? "") : (amounts ?? texts.nothingSpent());
  return (
    <div class="budget">
      <span>{texts.budgetOf(scope, period)}</span>
      <span class="number">{percentText(spend?.pct ?? 0)}</span>
      <div class={`gauge${isBlocked ? " blocked" : ""}`} aria-hidden="true">
        <i style={{ width: `${Math.min(100, spend?.pct ?? 0)}%` }} />
        {warning && <b style={{ left: `${warning.pct}%` }} />}
      </div>
      <small>
        {isBlocked && <Mark state="failed" />}
        {state}
        {warning && !isBlocked && ` · ${texts.warnsAt(percentText(warning.pct))}`}
      </small>
    </div>
  );
}

/**
 * Expects the days oldest first and ending today: the label on the left is taken from the first
 * entry, the one on the right is the fixed word for today.
 */
function Days({ days, costs }: { days: readonly UsageDay[]; costs: UsageCosts | null }) {
  // Cached and reasoning tokens are separate fields of a day and are not added here.
  const tokensOf = ({ inputTokens, outputTokens }: UsageDay) => inputTokens + outputTokens;
  const sum = (count: (day: UsageDay) => number) => days.reduce((total, day) => total + count(day), 0);
  // The busiest day sets the scale of the plot: with a maximum of 800,000, a day of 400,000 is
  // half as high. For an empty list the maximum is -Infinity, so the next check catches both no
  // days and days without tokens, and the heights never divide by zero.
  const most = Math.max(...days.map(tokensOf));
  if (most <= 0) return <p class="dim">{texts.nothingUsed()}</p>;
  // A date with a time but no zone is read as local time. The bare date would be read as UTC
  // midnight and show the day before to people west of it; noon stays clear of both ends of the
  // day.
  const dayText = (date: string) =>
    dateText(new Date(`${date}T12:00`).getTime(), { day: "numeric", month: "short" });
  return (
    <>
      <dl class="totals">
        <Total name={texts.tokens()} value={formatTokens(sum(tokensOf))} />
        <Total name={texts.requests()} value={numberText(sum(({ requests }) => requests))} />
        {costs && (
          <Total name={texts.cost()} value={moneyText(costs.totalCost, costs.currency ?? undefined)} />
        )}
      </dl>
      <ol class="plot">
        {days.map((day) => {
          const tokens = tokensOf(day);
          const name = texts.day(dayText(day.date), formatTokens(tokens), numberText(day.requests));
          return (
            <li key={day.date} title={name} style={{ height: `${(tokens / most) * 100}%` }}>
              <span class="hidden-text">{name}</span>
            </li>
          );
        })}
      </ol>
      <div class="under" aria-hidden="true">
        <span>{dayText(days[0]?.date ?? "")}</span>
        <span>{texts.today()}</span>
      </div>
      <Models days={days} costs={costs} />
    </>
  );
}

const Total = ({ name, value }: { name: string; value: string }) => (
  <div>
    <dd>{value}</dd>
    <dt>{name}</dt>
  </div>
);

/**
 * Sums each model over all days, then adds models that appear only in the costs. The rows are
 * sorted by tokens, most first; since the sort is stable, the models without tokens come last in
 * the order of the costs.
 */
function Models({ days, costs }: { days: readonly UsageDay[]; costs: UsageCosts | null }) {
  const models = new Map<string, { tokens: number; requests: number }>();
  for (const { model, tokens, requests } of days.flatMap(({ perModel }) => perModel)) {
    // A model seen for the first time starts from zero. Each step stores a new object, so the
    // entries in the days stay untouched.
    const known = models.get(model) ?? { tokens: 0, requests: 0 };
    models.set(model, { tokens: known.tokens + tokens, requests: known.requests + requests });
  }
  // Dictation and the like cost something too, but aren't counted in tokens.
  for (const { model } of costs?.perModel ?? []) {
    if (!models.has(model)) models.set(model, { tokens: 0, requests: 0 });
  }
  // A model that was used but has no cost entry counts as 0.
  const costOf = (model: string) => costs?.perModel.find((entry) => entry.model === model)?.cost ?? 0;
  return (
    <table>
      <thead>
        <tr>
          <th>{texts.model()}</th>
          <th>Tokens</th>
          <th>{texts.requestsColumn()}</th>
          {costs && <th>{texts.costColumn(costs.currency ?? "")}</th>}
        </tr>
      </thead>
      <tbody>
        {[...models]
          .toSorted(([, a], [, b]) => b.tokens - a.tokens)
          .map(([model, { tokens, requests }]) => (
            <tr key={model}>
              <td>{model}</td>
              <td>{formatTokens(tokens)}</td>
              <td>{numberText(requests)}</td>
              {costs && <td>{moneyText(costOf(model))}</td>}
            </tr>
          ))}
      </tbody>
    </table>
  );
}
