import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { RunningWorkbench } from "./testing/running-workbench.ts";

/** The host checks pages every ten seconds, and gives up on one that has not answered since the last check. */
const STILL_MS = 22_000;

// In a file of its own, since it is slow by design and the other tests can run beside it.
test("a page that stands still is left out, and then reads what it missed", async () => {
  const workbench = await RunningWorkbench.start();
  onTestFinished(() => workbench.close());
  await workbench.begin("liste os arquivos");
  await workbench.read(/arquivos?: /);
  await workbench.runUntil("parada");
  const standing = workbench.page.evaluate(`for (const end = Date.now() + ${STILL_MS}; Date.now() < end; );`);
  await pause(STILL_MS - 1500);
  workbench.release("parada");
  await standing;
  await workbench.read(/Rodei until/);
  expect(await workbench.page.getByRole("button", { name: "Parar" }).count()).toBe(0);
});
