import { join } from "node:path";
import { isExecutable } from "../host/harness/child/command/executable.ts";

interface HarnessPlace {
  packaged: boolean;
  /** Where the packaged application keeps its resources. */
  resources: string;
  /** The folder of the running program. */
  program: string;
}

/** The harness that comes with the workbench, or the one that `VORQ_OMP_BIN` names. */
export function locateHarness(place: HarnessPlace, environment = process.env): string | undefined {
  const configured = environment.VORQ_OMP_BIN?.trim();
  if (configured) {
    if (isExecutable(configured)) return configured;
    console.error(`[desktop] VORQ_OMP_BIN is not an executable: ${configured}`);
  }
  const candidate = harnessCandidate(place);
  if (!isExecutable(candidate)) {
    console.error(
      `[desktop] OMP is unavailable: no executable was found at ${candidate} or through VORQ_OMP_BIN. ` +
        "`npm start` uses the practice agent; to use another, point VORQ_OMP_BIN at it.",
    );
    return undefined;
  }
  // Programs that inherit this environment are to find the same one.
  environment.VORQ_OMP_BIN = candidate;
  return candidate;
}

function harnessCandidate({ packaged, resources, program }: HarnessPlace): string {
  const file = process.platform === "win32" ? "omp.exe" : "omp";
  return packaged
    ? join(resources, "omp", file)
    : join(program, "..", "vendor", `${process.platform}-${process.arch}`, "omp", file);
}
