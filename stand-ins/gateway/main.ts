// Starts the practice gateway: [--port N] [--log] [--test] With --handed-over it receives an open port from its
// parent process.
import type { Server } from "node:net";
import { parseArgs } from "node:util";
import { startGateway } from "./gateway.ts";

/** The port in the workbench's built-in addresses. */
const PORT = "28100";
/** About as fast as a person reads. */
const PACE_MS = 20;

const { values } = parseArgs({
  options: {
    port: { type: "string", default: PORT },
    log: { type: "boolean", default: false },
    test: { type: "boolean", default: false },
    "handed-over": { type: "boolean", default: false },
  },
});

// Else an agent's "pkill node" would leave all sessions without a model.
process.title = "practice-gateway";

// Exit when the parent process is gone, which may have happened before this line.
process.on("disconnect", () => process.exit(0));
if (values["handed-over"] && !process.connected) process.exit(0);

/** The open port from the parent process. */
const handedOver = () =>
  new Promise<Server>((resolve) => process.once("message", (_, port) => resolve(port as Server)));

/** The gateway's address. */
export const baseUrl = await start();

async function start(): Promise<string> {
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
    return gateway.baseUrl;
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    const taken = `Port ${values.port} is in use: is the practice gateway running already? --port takes another.`;
    console.error(code === "EADDRINUSE" ? taken : message);
    process.exit(1);
  }
}
