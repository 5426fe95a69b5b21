import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { RunningWorkbench } from "./testing/running-workbench.ts";

test("a gateway that the person has entered while practising is used from then on", async () => {
  const workbench = await RunningWorkbench.start({
    program: [process.execPath, "scripts/start.mjs"],
    environment: { VORQ_STORE_ROOT: "", VORQ_OMP_BIN: "" },
  });
  try {
    const { baseUrl } = workbench.gateway;
    await workbench.page.evaluate(`vorq.app("app/settings/save", ${JSON.stringify({ patch: { baseUrl } })})`);
    await workbench.end();
    await workbench.open();
    const { settings } = (await workbench.page.evaluate(`vorq.app("app/settings/get")`)) as {
      settings: { baseUrl: string };
    };
    expect(settings.baseUrl).toBe(baseUrl);
    const file = join(dirname(workbench.store), ".vorq-code-practice/settings.json");
    expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject({ baseUrl });
  } finally {
    await workbench.close();
  }
});
