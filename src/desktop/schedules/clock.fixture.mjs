// Loaded before the application: puts its clock ahead by the number of milliseconds in the file that this address
// names.
import { readFileSync } from "node:fs";

const file = new URL(import.meta.url).searchParams.get("file");
const systemTime = Date.now;
let ahead = 0;
const read = () => {
  ahead = Number(readFileSync(file, "utf8"));
};
read();
setInterval(read, 20).unref();
Date.now = () => systemTime() + ahead;
