// A second process for the tests: increases a number in a shared file, or rewrites a file again and again.
import { readJson, withJsonFileLock, writeJson } from "./json-file.ts";

const [, , task, file = ""] = process.argv;

if (task === "count") {
  for (let step = 0; step < 15; step++) {
    withJsonFileLock(file, () => {
      const { count } = (readJson(file) ?? { count: 0 }) as { count: number };
      if (!writeJson(file, { count: count + 1 })) throw new Error("not written");
    });
  }
} else {
  for (let round = 0; ; round++) {
    writeJson(file, { round, filling: Array(2000).fill(`round ${round}`) });
    if (round === 0) process.send?.("writing");
  }
}
