import { t } from "../../shared/language/ui-language.ts";

/** Thrown for a message to a turn that is no longer active: it was not delivered. */
export class InactiveTurnError extends Error {
  override readonly name = "InactiveTurnError";

  constructor() {
    super("The turn ended before it could take the message.");
  }
}

/** Thrown when a session is asked for a turn while it is at work. Schedules recognise the code and skip the run. */
export class ScheduledSessionBusyError extends Error {
  override readonly name = "ScheduledSessionBusyError";
  readonly code = "SCHEDULE_SESSION_BUSY";

  constructor(
    message = t("A sessão já está processando uma mensagem.", "The session is already processing a message."),
  ) {
    super(message);
  }
}

/** Thrown when this program itself has a turn in the session: every page is told when that ends. */
export class OwnTurnError extends ScheduledSessionBusyError {}
