/*
 * Checks how programs that would take code from an opened project are kept from it: an option for
 * npm, a variable for Python, or a start in an empty folder. The cases mostly go through one
 * helper with a fixed project and an empty environment, then compare arguments, folder and
 * environment. Where a real folder or a runnable program is needed, a temporary one is made.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { storeRoot } from "../../state/state-directory.ts";
import { inheritedEnvironment, outsideProject } from "./outside-project.ts";

const project = "/home/ana/shop";
const own = join(storeRoot(), "connector-packages");
const started = (command: string, ...args: string[]) =>
  outsideProject({ command, args, env: {}, cwd: project });

test("modules of the project are only found where the connector's own definition names them", () => {
  // The empty entry before the colon would mean the current folder, so only the second entry may
  // remain.
  vi.stubEnv("PYTHONPATH", ":/ros");
  const inherited = inheritedEnvironment();
  vi.unstubAllEnvs();
  expect(inherited.PYTHONPATH).toBe("/ros");
  // This leads into the project too, but stays, since it stands in the connector's own definition.
  const env = { PYTHONPATH: "src" };
  expect(outsideProject({ command: "python3", args: ["server.py"], env, cwd: project }).env).toEqual(env);
});

// The option goes directly behind npm's name, before the package, where npm itself reads it. In
// the shell case the folder to change to doesn't exist, so the text is still rewritten.
test.each([
  [
    ["npx", "-y", "files", "."],
    ["--prefix", own, "-y", "files", "."],
  ],
  [
    ["C:\\node\\NPX.cmd", "files"],
    ["--prefix", own, "files"],
  ],
  [
    ["npm", "exec", "files"],
    ["--prefix", own, "exec", "files"],
  ],
  [
    ["cmd", "/c", "npx", "-y", "files"],
    ["/c", "npx", "--prefix", own, "-y", "files"],
  ],
  [
    ["bash", "-lc", "cd /srv/gone; exec npx -y files ."],
    ["-lc", `cd /srv/gone; exec npx --prefix "${own}" -y files .`],
  ],
])("%j is told of a folder of ours, and works in the project", ([command = "", ...args], expected) => {
  expect(started(command, ...args)).toMatchObject({ args: expected, cwd: project });
});

// An option for npx alone is not enough beside bunx, and a quoted npx is not rewritten, so such
// shell texts are moved as well.
test.each([
  ["bunx", "files", ".", "../data", "./src", "-v"],
  ["pnpm", "dlx", "files"],
  ["yarn", "dlx", "files"],
  ["deno", "run", "npm:files"],
  ["uv", "run", "--with", "files", "files"],
  ["bash", "-lc", "npx files || bunx files"],
  ["bash", "-lc", "'npx' files"],
  ["mise", "exec", "--", "npx", "files"],
  ["docker", "compose", "run", "files"],
  ["jbang", "files@ana/servers"],
  ["sh", "-c", "clojure -X:files"],
  ["R", "-s", "-e", "files::serve()"],
  ["tsx", "/srv/files.ts", "."],
  ["node", "--import", "tsx", "/srv/files.ts"],
  ["bash", "-lc", "exec ts-node /srv/files.ts"],
  // There is no such Python, so it counts as one without the option.
  ["python0", "-m", "files"],
])("%s, which can't be told, works there", (command, ...args) => {
  // Relative paths are made absolute, because the program no longer starts in the project; other
  // words stay as they are.
  const expected = args.map(
    (word) => ({ ".": project, "../data": "/home/ana/data", "./src": `${project}/src` })[word] ?? word,
  );
  expect(started(command, ...args)).toMatchObject({ args: expected, cwd: own });
});

test("a shell that goes to another folder first finds its programs there", () => {
  // It has to exist, since a change to a missing folder is not counted as leaving.
  const elsewhere = temporaryFolder();
  const run = (text: string) => started("bash", "-lc", text).args[1];
  for (const text of [`cd ${elsewhere} && npm run files`, `. ~/.profile; cd "${elsewhere}" && npx files`]) {
    expect(run(text)).toBe(text);
  }
  // None of these leaves before npx runs: the first stays, the second changes folder too late, and
  // in the third only the last change counts.
  for (const text of [
    "cd . && npx files",
    `npx files; cd ${elsewhere}`,
    `cd ${elsewhere}; cd - && npx files`,
  ]) {
    expect(run(text)).toContain("--prefix");
  }
});

test("a file of one's own gets no modules of the project by way of npm", () => {
  expect(started("npx", "-y", "tsx@4", "/srv/files.ts", ".")).toMatchObject({
    args: ["--prefix", own, "-y", "tsx@4", "/srv/files.ts", project],
    cwd: own,
  });
});

test("Python is told not to look into its folder for modules", () => {
  const python = join(temporaryFolder(), "python3.12");
  // An empty script exits with 0 for whatever it is asked, so it passes for a Python that knows
  // the option, and none needs to be installed.
  writeFileSync(python, "#!/bin/sh\n", { mode: 0o755 });
  for (const args of [
    ["-m", "files"],
    ["-X", "utf8", "-um", "files"],
  ]) {
    expect(started(python, ...args)).toMatchObject({ args, cwd: project, env: { PYTHONSAFEPATH: "1" } });
  }
});

test.each([
  "python /srv/files.py -m fast",
  "uvx files",
  "node /srv/files.js npm",
  "bash /srv/start.sh",
  "docker run -i files",
  "tsx tools/files.ts",
  "node -r dotenv/config ./files.js",
  "node /srv/files.js --import data",
  "files --language tsx",
  "/opt/files /home/ana/go",
])("%s names itself what it runs", (line) => {
  // Splitting at spaces is enough, as no case has a quoted word.
  const [command = "", ...args] = line.split(" ");
  expect(started(command, ...args)).toEqual({ command, args, env: {}, cwd: project });
});
