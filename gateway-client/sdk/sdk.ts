import { group } from "../lib/group.ts";
import { AgentConnectors } from "./agentconnectors.ts";
import { AgentRuns } from "./agentruns.ts";
import { Agents } from "./agents.ts";
import { AgentSchedules } from "./agentschedules.ts";
import { AgentVersions } from "./agentversions.ts";
import { Analytics } from "./analytics.ts";
import { Auth } from "./auth.ts";
import { Budgets } from "./budgets.ts";
import { ComputeCatalog } from "./computecatalog.ts";
import { ComputeJobs } from "./computejobs.ts";
import { ComputePricing } from "./computepricing.ts";
import { ComputeSecrets } from "./computesecrets.ts";
import { ComputeServices } from "./computeservices.ts";
import { ComputeTenants } from "./computetenants.ts";
import { ComputeUsage } from "./computeusage.ts";
import { ComputeVolumes } from "./computevolumes.ts";
import { Datasets } from "./datasets.ts";
import { Flags } from "./flags.ts";
import { Guardrails } from "./guardrails.ts";
import { Llm } from "./llm.ts";
import { Permissions } from "./permissions.ts";
import { Repos } from "./repos.ts";
import { Sandbox } from "./sandbox.ts";
import { Session } from "./session.ts";
import { Tracking } from "./tracking.ts";
import { Usage } from "./usage.ts";

/** The gateway's API: every operation is a method of one of these groups. */
export class SDK extends group({
  permissions: Permissions,
  llm: Llm,
  guardrails: Guardrails,
  auth: Auth,
  session: Session,
  sandbox: Sandbox,
  usage: Usage,
  agents: Agents,
  agentConnectors: AgentConnectors,
  agentVersions: AgentVersions,
  agentSchedules: AgentSchedules,
  agentRuns: AgentRuns,
  budgets: Budgets,
  computeCatalog: ComputeCatalog,
  computeJobs: ComputeJobs,
  computePricing: ComputePricing,
  computeSecrets: ComputeSecrets,
  computeServices: ComputeServices,
  computeTenants: ComputeTenants,
  computeUsage: ComputeUsage,
  computeVolumes: ComputeVolumes,
  repos: Repos,
  tracking: Tracking,
  analytics: Analytics,
  datasets: Datasets,
  flags: Flags,
}) {}
