import { brandId } from "../../../shared/brand/brand-record.ts";
import { asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { frameTooLarge, rejected, requestTimedOut } from "./child-failures.ts";
import { productHarnessError } from "./harness-names.ts";

const REQUEST_TIMEOUT_MS = 120_000;
const COMPACT_TIMEOUT_MS = 600_000;

/** The `code` of the error for a command that got no answer in time. */
export const REQUEST_TIMEOUT_CODE = "request_timeout";

/** The child refused a command or did not answer it in time. */
export class RpcError extends Error {
  override name = "RpcError";
  readonly code: string | undefined;

  constructor(message: string, code?: string | null) {
    super(message);
    this.code = code ?? undefined;
  }
}

interface PendingCommand {
  complete(data: JsonRecord): void;
  fail(error: Error): void;
}

/** The commands that the child has not answered yet. */
export class PendingCommands {
  readonly #commands = new Map<string, PendingCommand>();
  #count = 0;

  /** Calls `send` with a new id for the command, and settles with its result. */
  ask(type: string, send: (id: string) => void): Promise<JsonRecord> {
    const id = `${brandId()}-${++this.#count}`;
    return new Promise((resolve, reject) => {
      const timer = this.#limit(type, id);
      this.#commands.set(id, {
        complete: (data) => {
          clearTimeout(timer);
          resolve(data);
        },
        fail: (error) => {
          clearTimeout(timer);
          reject(error);
        },
      });
      send(id);
    });
  }

  settle(response: JsonRecord): void {
    const command = this.#take(asString(response.id) ?? "");
    const error = asString(response.error);
    if (response.success !== false) command?.complete(asRecord(response.data) ?? {});
    else if (command) {
      command.fail(new RpcError(productHarnessError(error ?? rejected()), asString(response.code)));
    } else log("omp", "resposta de falha sem pedido:", error ?? "(sem detalhes)");
  }

  /**
   * An answer may hold a whole conversation. If it is too long, only its command fails: ending the child would not
   * help, since the next one would get the same answer. False when the line that begins like this is not an answer.
   */
  refuseAnswer(start: string): boolean {
    const [, id = ""] = /"id":\s*"([^"]+)"/.exec(start) ?? [];
    const command = /"type":\s*"response"/.test(start) ? this.#take(id) : undefined;
    if (!command) return false;
    log("omp", "resposta acima do limite de recepção; comando recusado.");
    command.fail(new RpcError(frameTooLarge()));
    return true;
  }

  failAll(reason: string): void {
    const commands = [...this.#commands.values()];
    this.#commands.clear();
    for (const command of commands) command.fail(new Error(reason));
  }

  #take(id: string): PendingCommand | undefined {
    const command = this.#commands.get(id);
    this.#commands.delete(id);
    return command;
  }

  #limit(type: string, id: string): NodeJS.Timeout | undefined {
    const limit = commandTimeoutMs(type);
    if (limit === undefined) return undefined;
    return setTimeout(() => {
      log("omp", `sem resposta para \`${type}\` em ${limit} ms.`);
      this.#take(id)?.fail(new RpcError(requestTimedOut(), REQUEST_TIMEOUT_CODE));
    }, limit).unref();
  }
}

/** The time limit for a command; undefined for none. */
function commandTimeoutMs(type: string): number | undefined {
  if (type === "prompt") return undefined;
  return type === "compact" ? COMPACT_TIMEOUT_MS : REQUEST_TIMEOUT_MS;
}
