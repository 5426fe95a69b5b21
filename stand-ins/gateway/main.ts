// Starts the practice gateway: [--port N] [--free] [--log] [--test]
// With --free it takes another port when somebody has that one. Whoever started it over a channel is told its address.
import { parseArgs } from "node:util";
import { type Gateway, startGateway } from "./gateway.ts";

/** The port that the workbench's built-in addresses name. */
const PORT = "28100";
/** About as fast as a person reads along. */
const PACE_MS = 20;

const { values } = parseArgs({
  options: {
    port: { type: "string", default: PORT },
    log: { type: "boolean", default: false },
    test: { type: "boolean", default: false },
    free: { type: "boolean", default: false },
  },
});

// Whoever started it over a channel is gone.
process.on("disconnect", () => process.exit(0));

const start = (port: number): Promise<Gateway> =>
  startGateway({
    port,
    pace: values.test ? 0 : PACE_MS,
    control: values.test,
    keep: 0,
    ...(values.log ? { log: (line: string) => console.log(line) } : {}),
  });

try {
  const gateway = await start(Number(values.port)).catch((error: NodeJS.ErrnoException) => {
    if (!values.free || error.code !== "EADDRINUSE") throw error;
    return start(0);
  });
  process.send?.({ baseUrl: gateway.baseUrl });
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
