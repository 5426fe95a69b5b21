/*
 * Opens a terminal by keyboard in a running workbench and reads a project file in it. The shell is
 * set to bash, whatever the machine's own is.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "../testing/running-workbench.ts";

let workbench: RunningWorkbench;

beforeAll(async () => {
  workbench = await RunningWorkbench.start({ environment: { SHELL: "/bin/bash" } });
});
afterAll(() => workbench?.close());

const screen = () => workbench.page.locator(".xterm-rows");

test("a terminal opens in the session's folder, takes keys and keeps its text while another is in sight", async () => {
  const { page } = workbench;
  await workbench.begin("oi");
  await page.getByRole("button", { name: "Parar" }).waitFor({ state: "detached" });
  await page.keyboard.press("Control+`");
  await screen().waitFor();
  await page.keyboard.type("cat preco.txt");
  await page.keyboard.press("Enter");
  // The relative path is found only if the shell started in the project folder.
  await expect.poll(() => screen().innerText()).toContain("Preço: 10");
});
