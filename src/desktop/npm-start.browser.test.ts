import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { RunningWorkbench } from "./testing/running-workbench.ts";

test("a gateway entered while practising is used from then on, until the person practises again", async () => {
  const workbench = await RunningWorkbench.start({
    program: [process.execPath, "scripts/start.mjs"],
    environment: { VORQ_STORE_ROOT: "", VORQ_OMP_BIN: "" },
  });
  const enter = async (baseUrl: string) => {
    await workbench.page.evaluate(`vorq.app("app/settings/save", ${JSON.stringify({ patch: { baseUrl } })})`);
    await workbench.end();
    await workbench.open();
    const answer = await workbench.page.evaluate(`vorq.app("app/settings/get")`);
    return (answer as { settings: { baseUrl: string; hasApiKey: boolean } }).settings;
  };
  try {
    const { baseUrl } = workbench.gateway;
    expect(await enter(baseUrl)).toMatchObject({ baseUrl, hasApiKey: false });
    const file = join(dirname(workbench.store), ".vorq-code-practice/settings.json");
    expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject({ baseUrl });
    expect((await enter("")).hasApiKey).toBe(true);
  } finally {
    await workbench.close();
  }
});
