// Checks the types of every surrounding at once; each has its own configuration, so a wrong import fails here.
import { spawn } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { join, relative, resolve, sep } from "node:path";
import { root, setUp } from "./setup.mjs";

await setUp();

const compiler = "node_modules/typescript/bin/tsc";
const projects = [
  "tsconfig.node.json",
  "src/shared/tsconfig.json",
  "src/page/tsconfig.json",
  "src/page/tsconfig.tests.json",
  "gateway-client/tsconfig.json",
];

/** The rooms of `src` whose code each room may import, besides its own. */
const MAY_IMPORT = {
  shared: [],
  shell: [],
  host: ["shared"],
  desktop: ["shared", "host", "shell"],
  "remote-runtime": ["shared", "host"],
  page: ["shared"],
  "page-bridge": ["shared"],
  "document-viewer": ["shared"],
};

/** The imports that lead from a room into one that it must not know. Tests may import anything. */
function wrongImports() {
  const source = join(root, "src");
  return Object.entries(MAY_IMPORT).flatMap(([room, others]) =>
    readdirSync(join(source, room), { recursive: true, withFileTypes: true })
      .filter((entry) => /\.tsx?$/.test(entry.name) && !/\.(?:test|fixture)\./.test(entry.name))
      .map(({ parentPath, name }) => join(parentPath, name))
      .filter((file) => !/[\\/]testing(?:[\\/]|\.ts$)/.test(file))
      .flatMap((file) =>
        [...readFileSync(file, "utf8").matchAll(/(?:from|import|import\()\s*"(\.[^"]+)"/g)]
          .map(([, path]) => resolve(file, "..", path))
          .filter((target) => ![room, ...others].includes(relative(source, target).split(sep)[0]))
          .map((target) => `${relative(root, file)}: ${room} must not import ${relative(root, target)}.`),
      ),
  );
}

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
const wrong = wrongImports();
const lines = new Set([...wrong, ...results.flatMap(({ report }) => report.split("\n")).filter(Boolean)]);
for (const line of lines) console.log(line);
process.exit(wrong.length > 0 || results.some(({ code }) => code !== 0) ? 1 : 0);
