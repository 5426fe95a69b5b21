/*
 * Checks how the store keeps its model list current and what it concludes from it: which models
 * are offered, which take images and which are gone. Each test changes the host's answer or pushes
 * a list, then waits for the signals to follow.
 */
import { expect, test, vi } from "vitest";
import { done, openWorkbench, running } from "../workbench.fixture.ts";

test.each([
  ["a run has ended", ({ send }: ReturnType<typeof openWorkbench>) => send("s1", running, ...done)],
  [
    "somebody comes back to the window",
    ({ vorq }: ReturnType<typeof openWorkbench>) => vorq.play.tell({ kind: "activated" }),
  ],
])("models that were out of reach at the start are there once %s", async (_, happen) => {
  // The handler reads this variable at each request, so assigning it later changes the next
  // answer.
  let models: string[] = [];
  const workbench = openWorkbench({ "models/list": () => ({ models, localModels: models }) });
  await workbench.models.read(false);
  models = ["sonda"];
  await happen(workbench);
  await vi.waitFor(() => expect(workbench.models.offered.value).toEqual(["sonda"]));
});

test("providers that another window has added are offered once somebody comes back to this one", async () => {
  let localModels: string[] = [];
  const { models, vorq } = openWorkbench({ "models/list": () => ({ models: ["sonda"], localModels }) });
  await models.read(false);
  localModels = ["user-a/big"];
  vorq.play.tell({ kind: "activated" });
  await vi.waitFor(() => expect(models.offered.value).toEqual(["sonda", "user-a/big"]));
});

test("only a model of which the account says so takes no images", async () => {
  const answer = { models: ["sonda", "texto"], localModels: [] };
  const { models, vorq } = openWorkbench({ "models/list": { ...answer, imageModels: ["sonda"] } });
  await models.read(false);
  // "" is looked up as the default model, here "sonda", so it takes images too.
  expect(["sonda", "texto", ""].map(models.takesImages)).toEqual([true, false, true]);
  // This push carries no imageModels, and without that list every model counts as taking images.
  vorq.play.push({ kind: "models-changed", ...answer });
  await vi.waitFor(() => expect(models.takesImages("texto")).toBe(true));
});

test("a model of a deleted provider is gone, one of an account that can't be reached is not", async () => {
  const { models, vorq } = openWorkbench({ "models/list": { models: [], localModels: ["user-b/big"] } });
  const asked = ["user-a/big", "user-b/big", "sonda", ""];
  // Before the first read nothing counts as gone.
  expect(asked.map(models.isGone)).toEqual([false, false, false, false]);
  await models.read(false);
  // With no account models there is no default, so "sonda" stays undecided, while "user-a/big" is
  // judged by the local list alone.
  expect(asked.map(models.isGone)).toEqual([true, false, false, false]);
  vorq.play.push({ kind: "models-changed", models: ["atlas"], localModels: [] });
  await vi.waitFor(() => expect(asked.map(models.isGone)).toEqual([true, true, true, false]));
});
