import { sessionExchangeSessionToken } from "../funcs/sessionExchangeSessionToken.ts";
import { sessionGetPendingInvitation } from "../funcs/sessionGetPendingInvitation.ts";
import { group } from "../lib/group.ts";

/** What the signed-in browser session can do. */
export class Session extends group({
  getPendingInvitation: sessionGetPendingInvitation,
  exchangeSessionToken: sessionExchangeSessionToken,
}) {}
