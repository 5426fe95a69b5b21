import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { readRegistry } from "../../host/sessions/registry-store.ts";
import { CLOUD_FOLDER } from "../../shared/places/place.ts";
import type { Desktop } from "../desktop.ts";
import { openInBrowser } from "../host-environment.ts";
import { cloudRequests } from "./cloud-requests.ts";
import { CloudRunner } from "./sessions/cloud-runner.ts";
import { wasAtWork } from "./sessions/session-state.ts";

/** Sessions on computers of the gateway's sandbox service, with copies of the person's repositories. */
export function cloud({ shell, host, auth, analytics }: Desktop): Subsystem {
  let runner: CloudRunner | undefined;
  const stopPower = shell.onPower((event) => {
    if (event === "resume") runner?.listenAnew();
  });
  return {
    requests: cloudRequests({
      auth,
      analytics,
      openAddress: (url) => openInBrowser(shell, url),
      sessionsChanged: () => host.sessionsChanged(),
    }),
    runner: {
      id: "vorq-cloud",
      create(sink) {
        runner = new CloudRunner(sink);
        return runner;
      },
      isAtWork: () => [...readRegistry().values()].some(wasAtWork),
      // Takes every session of the cloud's folder: one without a computer there is refused, not run on this machine.
      takes: (cwd) => cwd === CLOUD_FOLDER,
    },
    dispose: stopPower,
  };
}
