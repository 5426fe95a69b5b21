/*
 * Gives an operation a `Reader` for running git, and holds everything it does to one shared
 * deadline. `boundedRead` races the operation against a timer, and each git call gets only the
 * time that is left. The same abort controller stops running git processes when the time is up or
 * the operation has ended.
 */
import { execFile } from "node:child_process";
import { t } from "../../../shared/language/ui-language.ts";
import { quietGit } from "../../git/command/run-git.ts";
import { tooSlow } from "./failures.ts";

const MAX_GIT_BYTES = 8_388_608;
const TIMEOUT_MS = 30_000;

export interface Reader {
  /** What git prints. With `missingAllowed`, "absent" when git answers that there is no such thing. */
  git(folder: string, args: readonly string[], missingAllowed?: boolean): Promise<Buffer | "absent">;
  /** Throws once the time limit has passed. */
  check(): void;
}

/** Runs an operation with a limit of 30 seconds, and turns system errors into messages for the person. */
export async function boundedRead<Value>(operation: (reader: Reader) => Promise<Value>): Promise<Value> {
  const deadline = Date.now() + TIMEOUT_MS;
  const controller = new AbortController();
  // Goes by the clock as well as the signal, because long synchronous work keeps the timer from
  // firing.
  const check = () => {
    if (controller.signal.aborted || Date.now() >= deadline) throw tooSlow();
  };
  const reader: Reader = {
    check,
    git(folder, args, missingAllowed = false) {
      check();
      // The clock may pass the deadline just after `check`, and `execFile` takes a timeout of 0 as
      // no limit, hence at least 1 ms.
      return runGit(folder, args, missingAllowed, Math.max(1, deadline - Date.now()), controller.signal);
    },
  };
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      controller.abort();
      reject(tooSlow());
    }, TIMEOUT_MS);
  });
  try {
    return await Promise.race([operation(reader), timeout]);
  } catch (error) {
    // Errors without a text code, such as those from `tooSlow` or `runGit`, already carry their
    // message and pass unchanged. One with a code such as ENOENT is wrapped below.
    if (typeof (error as NodeJS.ErrnoException).code !== "string") throw error;
    throw new Error(
      t(
        "Não foi possível ler os arquivos do espaço de trabalho para o fluxo de trabalho.",
        "Could not read the workspace files for the workflow.",
      ),
      { cause: error },
    );
  } finally {
    clearTimeout(timer);
    // Ends git processes that the operation left running, and makes later calls to `check` throw.
    controller.abort();
  }
}

/** Runs git without the person's settings. */
function runGit(
  cwd: string,
  args: readonly string[],
  missingAllowed: boolean,
  timeout: number,
  signal: AbortSignal,
): Promise<Buffer | "absent"> {
  const quiet = quietGit(["-c", "core.untrackedCache=false", ...args], false, gitEnvironment());
  const options = {
    cwd,
    timeout,
    signal,
    env: quiet.env,
    encoding: "buffer" as const,
    maxBuffer: MAX_GIT_BYTES,
    killSignal: "SIGKILL" as const,
    windowsHide: true,
  };
  return new Promise((done, fail) => {
    execFile(quiet.program, quiet.args, options, (error, stdout) => {
      if (!error) done(stdout);
      else if (missingAllowed && error.code === 1) done("absent");
      else {
        const message = t(
          "Não foi possível ler os metadados Git do espaço de trabalho.",
          "Could not read the workspace Git metadata.",
        );
        fail(new Error(message, { cause: error }));
      }
    });
  });
}

function gitEnvironment(): NodeJS.ProcessEnv {
  // Compares in capitals because Windows ignores case in variable names.
  const isForeign = (name: string) => name.toUpperCase().startsWith("GIT_");
  // Inherited variables such as GIT_DIR could point git at another repository. The three set here
  // come after the filter, which would otherwise remove them.
  return {
    ...Object.fromEntries(Object.entries(process.env).filter(([name]) => !isForeign(name))),
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_CONFIG_GLOBAL: process.platform === "win32" ? "NUL" : "/dev/null",
    GIT_NO_REPLACE_OBJECTS: "1",
  };
}
