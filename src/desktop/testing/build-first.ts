import { execFileSync } from "node:child_process";

/** Tests of the running application start what was built, so it must be what is written. */
export function setup(): void {
  execFileSync(process.execPath, ["scripts/build.mjs"], { stdio: "inherit" });
}
