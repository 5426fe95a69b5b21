// The practice connector as a program that communicates over its standard streams, one message a line.
import { createInterface } from "node:readline";
import { TaskServer } from "./task-server.ts";

const tasks = new TaskServer();
createInterface({ input: process.stdin }).on("line", (line) => {
  const answer = tasks.answer(JSON.parse(line));
  if (answer) process.stdout.write(`${JSON.stringify(answer)}\n`);
});
