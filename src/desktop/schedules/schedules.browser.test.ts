/*
 * Drives the running application through its page, with a clock that the tests can move. The tests
 * write an offset to a file, and a module loaded into the application adds it to Date.now. They
 * share one workbench and run in order: the second test looks for the task and the single run that
 * the first one left behind.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, expect, test } from "vitest";
import { RunningWorkbench } from "../testing/running-workbench.ts";

const DAY_MS = 86_400_000;

let workbench: RunningWorkbench;
const folder = mkdtempSync(join(tmpdir(), "clock-"));
const clock = join(folder, "ahead");
/**
 * The file holds a distance, not a time: for a moment one hour away it says about 3600000. The
 * test's own clock is never moved, so each call counts from the real time again.
 */
const setClock = (to: number) => writeFileSync(clock, String(to - Date.now()));
beforeAll(async () => {
  // The fixture reads the file as soon as it loads, so the file must exist before the application
  // starts.
  setClock(Date.now());
  const fixture = pathToFileURL(resolve("src/desktop/schedules/clock.fixture.mjs"));
  fixture.searchParams.set("file", clock);
  workbench = await RunningWorkbench.start({ environment: { NODE_OPTIONS: `--import=${fixture}` } });
});
afterAll(async () => {
  await workbench?.close();
  rmSync(folder, { recursive: true });
});

/** Shortly before nine o'clock, some days from now. */
const beforeNine = (days: number) => new Date(Date.now() + days * DAY_MS).setHours(8, 59, 56, 0);
const toTasks = () => workbench.page.getByRole("button", { name: "Tarefas agendadas" }).first().click();

test("a task runs at its time, and its session tells what came of it", async () => {
  const { page } = workbench;
  await toTasks();
  await page.getByRole("button", { name: "Nova tarefa" }).click();
  await page.keyboard.type("liste os arquivos");
  await page.getByText(/^Próximas: /).waitFor();
  // The application now believes it is 08:59:56 tomorrow, so a task set for nine o'clock is due
  // four seconds later.
  setClock(beforeNine(1));
  await page.getByRole("button", { name: "Salvar" }).click();
  await page.getByRole("button", { name: /^última concluída/ }).click();
  await workbench.read(/preco\.txt/);
});

test("what passed while the application was closed is not made up for, and a task half written is still there", async () => {
  const { page: before } = workbench;
  await toTasks();
  await before.getByRole("button", { name: "Nova tarefa" }).click();
  await before.keyboard.type("leia preco.txt e");
  // The draft must have been written down before the application ends, or the last check of this
  // test would depend on timing.
  await expect.poll(() => workbench.kept()).toContain("leia preco.txt e");
  await workbench.end();
  expect(before.isClosed()).toBe(true);
  // This gives 09:00:56 on the fourth day. Nine o'clock has passed on several days while nothing
  // ran.
  setClock(beforeNine(4) + 60_000);
  await workbench.open();
  await toTasks();
  await workbench.page.getByRole("button", { name: "Abrir liste os arquivos" }).click();
  await workbench.page.getByText("Execuções").waitFor();
  // Still the one run of the first test: the missed days have added none.
  expect(await workbench.page.getByText(/^concluída em/).count()).toBe(1);
  await toTasks();
  await workbench.page.getByRole("button", { name: "Nova tarefa" }).click();
  expect(await workbench.page.getByRole("textbox").first().inputValue()).toBe("leia preco.txt e");
  await workbench.page.getByRole("button", { name: "Cancelar" }).click();
});

test("an agent plans how its conversation goes on", async () => {
  const { page } = workbench;
  await workbench.begin("agende `leia preco.txt` para daqui a 90 minutos");
  await workbench.read("Volto a isto em 90 min: leia preco.txt");
  await toTasks();
  const task = page
    .getByRole("listitem")
    .filter({ hasText: "leia preco.txt" })
    .filter({ hasText: "Uma vez" });
  // Started by hand, as the planned time is 90 minutes away.
  await task.getByRole("button", { name: "Executar agora" }).click();
  await task.getByRole("button", { name: /^última concluída/ }).click();
  await workbench.read(/Volto a isto/);
  await workbench.read(/Li preco\.txt/);
});

test("a day and its time can be typed in one go", async () => {
  const { page } = workbench;
  await toTasks();
  await page.getByRole("button", { name: "Nova tarefa" }).click();
  await page.getByText("Uma vez").click();
  const day = page.locator("[type=datetime-local]");
  await day.press("Home");
  // Typed without separators: 01, 01, 2030, 09 and 04 fill the parts of the field one after the
  // other, starting from the first, where Home has put the cursor.
  await page.keyboard.type("010120300904");
  expect(await day.inputValue()).toBe("2030-01-01T09:04");
  await page.getByRole("button", { name: "Cancelar" }).click();
});
