import { group } from "../lib/group.ts";
import { ApiKey } from "./apikey.ts";
import { ApiKeys } from "./apikeys.ts";
import { Cluster } from "./cluster.ts";
import { Orgs } from "./orgs.ts";
import { ServiceAccounts } from "./serviceaccounts.ts";
import { Teams } from "./teams.ts";

/** Who may use the gateway. */
export class Auth extends group({
  apiKeys: ApiKeys,
  teams: Teams,
  serviceAccounts: ServiceAccounts,
  orgs: Orgs,
  cluster: Cluster,
  apiKey: ApiKey,
}) {}
