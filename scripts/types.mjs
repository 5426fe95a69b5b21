// Checks the types of every surrounding at once; each has its own configuration, so a wrong import fails here.
import { spawn } from "node:child_process";
import { root, setUp } from "./setup.mjs";

setUp();

const compiler = "node_modules/typescript/bin/tsc";
const projects = [
  "tsconfig.node.json",
  "src/shared/tsconfig.json",
  "src/page/tsconfig.json",
  "src/page/tsconfig.tests.json",
  "gateway-client/tsconfig.json",
];

const check = (project) =>
  new Promise((done) => {
    const child = spawn(process.execPath, [compiler, "-p", project, "--pretty", "false"], { cwd: root });
    let report = "";
    child.stdout.on("data", (text) => {
      report += text;
    });
    child.stderr.on("data", (text) => {
      report += text;
    });
    child.on("close", (code) => done({ project, code, report }));
  });

const results = await Promise.all(projects.map(check));
const lines = new Set(results.flatMap(({ report }) => report.split("\n")).filter(Boolean));
for (const line of lines) console.log(line);
process.exit(results.some(({ code }) => code !== 0) ? 1 : 0);
