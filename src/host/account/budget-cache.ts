import type { BudgetSummary } from "../../shared/account/budget-summary.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { endpointForSettings } from "../gateway/endpoint-rule.ts";
import type { GatewayEndpoint } from "../gateway/gateway-endpoint.ts";
import { gatewayEndpoint } from "../settings/credential-provider.ts";
import { getSettings } from "../settings/host-settings.ts";
import { fetchBudgetSummary } from "./budget-client.ts";

const CACHE_TTL_MS = 60_000;

/** The last read and the one in progress, each with a key for its endpoint and credential. */
const reads: {
  last: { key: string; summary: BudgetSummary | null; at: number } | null;
  running: { key: string; summary: Promise<BudgetSummary | null> } | null;
} = { last: null, running: null };

/** The budgets, at most a minute old, or null when they can't be read. Never fails. */
export async function readBudgetSummary(force = false, now = Date.now()): Promise<BudgetSummary | null> {
  const endpoint = readable(() => endpointForSettings(getSettings()));
  const key = endpoint && endpointKey(endpoint);
  if (!key) {
    reads.last = null;
    return null;
  }
  const { last, running } = reads;
  if (!force && last?.key === key && Math.abs(now - last.at) < CACHE_TTL_MS) return last.summary;
  if (running?.key === key) return running.summary;

  const started = { key, summary: readOnce(key, endpoint, now) };
  reads.running = started;
  try {
    return await started.summary;
  } finally {
    if (reads.running === started) reads.running = null;
  }
}

async function readOnce(key: string, endpoint: GatewayEndpoint, now: number): Promise<BudgetSummary | null> {
  const summary = await fetchBudgetSummary(endpoint).catch((error) => {
    log("budgets", "failed to read budgets:", errorMessage(error));
    return null;
  });
  // The account or gateway has changed, so these budgets no longer apply.
  if (readable(() => endpointKey(gatewayEndpoint())) !== key) return null;
  reads.last = { key, summary, at: now };
  return summary;
}

const endpointKey = ({ baseUrl, credential }: GatewayEndpoint) =>
  credential && `${baseUrl}|${credential.fingerprint}`;

/** Unreadable settings count as having no credential. */
function readable<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}
