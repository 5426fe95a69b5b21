/*
 * Checks which tool calls count as possible server starts: lists of commands that do and don't,
 * then the rules for the tool's name and its arguments.
 */
import { expect, test } from "vitest";
import { previewEligible } from "./preview-command.ts";

// The tool's name is given as " Bash", so each case also needs it trimmed and compared in lower
// case.
test.each([
  "npm run dev",
  "pnpm dev",
  "yarn start",
  "bun run serve",
  "npm run start-server",
  "PORT=3000 npm start",
  "env NODE_ENV=development vite",
  "timeout 30 npm run dev",
  "cd web && npm run dev",
  "npx vite",
  "npx --yes vite",
  "pnpm dlx http-server",
  "python3 -m http.server 8000",
  "./manage.py runserver",
  "php -S localhost:8000",
  "docker compose up",
  "./start-server.sh",
  "./dev.sh",
  "npm install\nnext dev",
  "'./my app/serve'",
])("may start a server: %s", (command) => expect(previewEligible(" Bash", { command })).toBe(true));

// `npx ./dev.sh` starts none although `./dev.sh` alone may: after `npx` only known server programs
// count, not telling words.
test.each([
  "npm run build",
  "npm test",
  "npm run dev:test",
  "yarn",
  "npx vite build",
  "npx ./dev.sh",
  "python manage.py runserver",
  "docker compose build",
  "./run-tests.sh",
  "make check",
  "cat dev.log",
  "echo 'npm run dev'",
  "node --test server.js",
  "vite `x`",
  "vite $(x)",
  "vite 'x",
  `vite ${"x ".repeat(129)}`,
  `vite ${"x".repeat(8192)}`,
  "vite\0",
])("starts none: %s", (command) => expect(previewEligible("bash", { command })).toBe(false));

test("only a shell tool with one clear command counts", () => {
  expect(previewEligible("exec", { command: "vite" })).toBe(false);
  // Two different commands leave open which one runs.
  expect(previewEligible("bash", { command: "vite", cmd: "ls" })).toBe(false);
  expect(previewEligible("bash", { cmd: "vite" })).toBe(true);
});
