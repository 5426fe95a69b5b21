import { createHash } from "node:crypto";
import { once } from "node:events";
import { realpathSync } from "node:fs";
import type { ListenOptions } from "node:net";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { listenAt } from "../../host/state/claim.ts";
import { lockPlaces } from "../../host/state/file-lock.ts";
import { ensureDir } from "../../host/state/state-directory.ts";
import { isTakenByOthers } from "../../host/state/taken-by-others.ts";
import { t } from "../../shared/language/ui-language.ts";
import { errorMessage } from "../../shared/text/error-message.ts";

/** Between the ports that serve as file locks and those that the system gives out. */
const OWNER_PORT_FIRST = 40_960;
const OWNER_PORT_COUNT = 8192;
/** An application that is just ending holds the place for a moment longer. */
const PATIENCE_MS = 1000;
const RETRY_MS = 100;

/** Is shown for as long as the other application runs, so its text follows the person's language. */
class OwnedElsewhere extends Error {
  override get message(): string {
    return t(
      "Outro aplicativo já controla os agendamentos deste armazenamento.",
      "Another application already owns schedules for this store.",
    );
  }
}

/**
 * The pipe, socket or port that stands for the schedules of a state directory, the same in every process. A port is
 * only used where the system has no names for such places: any program may have taken it by chance, and nothing would
 * run until the next start.
 */
export function ownerPlace(root: string, platform: string = process.platform): ListenOptions {
  const path = realpathSync.native(root);
  const [place] = lockPlaces(join(path, "scheduled-tasks-owner"), platform);
  if (typeof place === "string") return { path: place };
  const digest = createHash("sha256").update(`desktop-scheduled-tasks-owner-v1\0${path}`).digest();
  const port = OWNER_PORT_FIRST + (digest.readUInt16BE(0) % OWNER_PORT_COUNT);
  return { host: "127.0.0.1", port, exclusive: true };
}

/**
 * Makes this process the only one that runs the schedules of a state directory. That ends with a call of the answered
 * function or with the process, even when it crashes.
 */
export async function acquireOwnership(root: string, patienceMs = PATIENCE_MS): Promise<() => Promise<void>> {
  const place = ownerPlace(ensureDir(root));
  const giveUpAt = performance.now() + patienceMs;
  for (;;) {
    try {
      const server = await listenAt(place);
      return async () => {
        server.close();
        await once(server, "close");
      };
    } catch (error) {
      const isTaken = (error as NodeJS.ErrnoException).code === "EADDRINUSE";
      if (isTaken && performance.now() < giveUpAt) {
        await wait(RETRY_MS);
        continue;
      }
      // Another user's program can keep the place for good, and no task would ever run.
      if (isTaken && isTakenByOthers(place.path ?? "")) return async () => {};
      if (isTaken) throw new OwnedElsewhere();
      const reason = errorMessage(error);
      throw new Error(
        t(`Não foi possível iniciar os agendamentos: ${reason}`, `Could not start scheduling: ${reason}`),
      );
    }
  }
}
