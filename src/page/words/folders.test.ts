/*
 * Checks that folders sharing a last name get just enough of their path to differ.
 */
import { expect, it, onTestFinished } from "vitest";
import { folderName, tellFoldersApart } from "./folders.ts";

it("folders that end in the same name are told apart, also a working copy of one", () => {
  // The list of used folders outlives the test, so it is emptied afterwards.
  onTestFinished(() => tellFoldersApart([]));
  const android = "/home/ana/shop/apps/android/src";
  tellFoldersApart([android, "/home/ana/shop/apps/ios/src", "/home/ana/shop", "C:\\work\\blog\\web\\src"]);
  const names = () => [android, "/home/ana/shop/apps/ios/src", "/home/ana/shop"].map(folderName);
  expect(names()).toEqual(["android/src", "ios/src", "shop"]);
  expect(folderName("C:\\work\\blog\\web\\src")).toBe("web/src");

  const copy = "/home/ana/shop-fix/apps/android/src";
  // "src", "android/src" and "apps/android/src" fit both paths; the fourth name is the first that
  // differs.
  tellFoldersApart([android, copy]);
  expect([android, copy].map(folderName)).toEqual(["shop/apps/android/src", "shop-fix/apps/android/src"]);
});
