// Starts the practice gateway: [--port N] [--log] [--test] [--wait]
// With --wait it takes the port as soon as whoever holds it lets go.
import { setTimeout as sleep } from "node:timers/promises";
import { parseArgs } from "node:util";
import { type Gateway, startGateway } from "./gateway.ts";

/** The port that the workbench's built-in addresses name; a stored sign-in holds for this port only. */
const PORT = "28100";
/** About as fast as a person reads along. */
const PACE_MS = 20;
const RETRY_MS = 1000;

const { values } = parseArgs({
  options: {
    port: { type: "string", default: PORT },
    log: { type: "boolean", default: false },
    test: { type: "boolean", default: false },
    wait: { type: "boolean", default: false },
  },
});

// Whoever started it over a channel is gone.
process.on("disconnect", () => process.exit(0));

const start = async (): Promise<Gateway> => {
  try {
    return await startGateway({
      port: Number(values.port),
      pace: values.test ? 0 : PACE_MS,
      control: values.test,
      keep: 0,
      ...(values.log ? { log: (line: string) => console.log(line) } : {}),
    });
  } catch (error) {
    if (!values.wait || (error as NodeJS.ErrnoException).code !== "EADDRINUSE") throw error;
    await sleep(RETRY_MS);
    return start();
  }
};

try {
  const gateway = await start();
  console.log(`gateway ready at ${gateway.baseUrl}`);
  const stop = async () => {
    await gateway.close();
    process.exit(0);
  };
  process.on("SIGTERM", stop);
  process.on("SIGINT", stop);
} catch (error) {
  const { code, message } = error as NodeJS.ErrnoException;
  const taken = `Port ${values.port} is in use: is the practice gateway running already? --port takes another.`;
  console.error(code === "EADDRINUSE" ? taken : message);
  process.exit(1);
}
