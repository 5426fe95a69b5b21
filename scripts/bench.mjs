// `npm run bench -- AREA` measures the figures of bench/AREA.ts, without AREA those of every area,
// and prints one line a figure: name, value, goal. It fails when a goal is missed.
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { build } from "./build.mjs";
import { importTypeScript } from "./run.mjs";
import { root, setUp } from "./setup.mjs";

const areas = process.argv.slice(2);
const all = readdirSync(join(root, "bench"))
  .filter((name) => name.endsWith(".ts") && name !== "figure.ts")
  .map((name) => name.slice(0, -3));
if (!areas.every((area) => all.includes(area))) {
  console.error(`The areas with figures are ${all.join(", ")}.`);
  process.exit(1);
}
await setUp();
await build();

let missed = false;
for (const area of areas.length > 0 ? areas : all) {
  const { figures } = await importTypeScript(join(root, "bench", `${area}.ts`));
  for (const { name, goal, measure } of figures) {
    const value = await measure();
    const limit = Number(goal.slice(2));
    const met = goal.startsWith("<=") ? value <= limit : value >= limit;
    missed ||= !met;
    console.log(`${name} ${Number(value.toPrecision(3))} ${goal}${met ? "" : " MISSED"}`);
  }
}
process.exit(missed ? 1 : 0);
