// Starts the practice gateway: [--port N] [--log] [--test]
// With --handed-over it gets an open port over the channel of whoever started it.
import type { Server } from "node:net";
import { parseArgs } from "node:util";
import { startGateway } from "./gateway.ts";

/** The port that the workbench's built-in addresses name. */
const PORT = "28100";
/** About as fast as a person reads along. */
const PACE_MS = 20;

const { values } = parseArgs({
  options: {
    port: { type: "string", default: PORT },
    log: { type: "boolean", default: false },
    test: { type: "boolean", default: false },
    "handed-over": { type: "boolean", default: false },
  },
});

// Whoever started it over a channel is gone, perhaps before this line.
process.on("disconnect", () => process.exit(0));
if (values["handed-over"] && !process.connected) process.exit(0);

/** The port that is open already. */
const handedOver = () =>
  new Promise<Server>((resolve) => process.once("message", (_, port) => resolve(port as Server)));

try {
  const gateway = await startGateway({
    port: values["handed-over"] ? await handedOver() : Number(values.port),
    pace: values.test ? 0 : PACE_MS,
    control: values.test,
    pullRequests: values.test,
    keep: 0,
    ...(values.log ? { log: (line: string) => console.log(line) } : {}),
  });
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
