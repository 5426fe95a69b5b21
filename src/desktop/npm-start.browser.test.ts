/*
 * Starts the workbench through `scripts/start.mjs` and checks which settings it uses after a
 * restart and what environment its agents get. Each test starts a workbench of its own and closes
 * it in `finally`, so that a failed expectation leaves no processes behind.
 */
import { mkdirSync, readFileSync, symlinkSync } from "node:fs";
import { delimiter, dirname, join, resolve } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../host/files/temporary-folder.fixture.ts";
import { RunningWorkbench } from "./testing/running-workbench.ts";

test("a gateway entered while practising is used from then on, until the person practises again", async () => {
  const workbench = await RunningWorkbench.start({
    program: [process.execPath, "scripts/start.mjs"],
    environment: { VORQ_STORE_ROOT: "", VORQ_OMP_BIN: "" },
  });
  // Saves the address, restarts and only then reads the settings, so the answer comes from what
  // was stored and not from memory.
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
    // The practice settings are in a folder beside the store, not inside it.
    const file = join(dirname(workbench.store), ".vorq-code-practice/settings.json");
    expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject({ baseUrl });
    expect((await enter("")).hasApiKey).toBe(true);
  } finally {
    await workbench.close();
  }
});

test("agents find no settings and programs of this folder, and can end all of Node.js but the workbench", async () => {
  const folder = temporaryFolder();
  // Each folder gets its own link to the running Node.js, so the path that `command -v node`
  // prints tells which entry of PATH won.
  const [chosen, own, choosing] = ["nodenv/versions/20/bin", "bin", "nodenv/shims"].map((name) => {
    mkdirSync(join(folder, name), { recursive: true });
    symlinkSync(process.execPath, join(folder, name, "node"));
    return join(folder, name);
  });
  const workbench = await RunningWorkbench.start({
    program: [process.execPath, "scripts/start.mjs"],
    environment: {
      VORQ_OMP_BIN: "",
      TERM: "xterm",
      // As npm sets them.
      ...{ npm_command: "start", npm_config_audit: "", EDITOR: "vi", NODE: "/npm/node", COLOR: "0" },
      PATH: [
        ...[resolve("node_modules/.bin"), "/npm/node-gyp-bin"],
        // As nodenv does, for a person whose own programs go before it.
        ...[chosen, own, choosing],
        process.env.PATH?.split(`node-gyp-bin${delimiter}`).at(-1),
      ].join(delimiter),
    },
  });
  try {
    // Prints the names of the shell's parent and grandparent processes.
    const parents = "ps -o comm= -p $PPID -p $(ps -o ppid= -p $PPID)";
    await workbench.begin(
      `rode \`(env | grep -E '^(npm_|EDITOR|NODE=|COLOR)'; command -v biome; command -v node; ${parents}) > seen\``,
    );
    await workbench.consent();
    await workbench.read(/Rodei/);
    const seen = readFileSync(join(workbench.project, "seen"), "utf8").trim().split("\n");
    // The whole list is compared, so a leftover npm variable or a found `biome` would add a line
    // and fail. `node` comes from the person's own folder although `chosen` stood before it in
    // PATH.
    expect(seen.sort()).toEqual([join(folder, "bin/node"), "omp", "vorq-code"]);
  } finally {
    await workbench.close();
  }
});
