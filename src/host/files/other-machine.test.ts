import { expect, test, vi } from "vitest";
import { pathInside, placeBehind } from "./path-containment.ts";

const asked = vi.hoisted((): string[] => []);
vi.mock("node:path", async (original) => {
  const { win32 } = await original<typeof import("node:path")>();
  return { ...win32, default: win32 };
});
vi.mock("./silent-drives.ts", () => ({ isSilentPlace: (place: string) => asked.push(place) === 0 }));

test("on Windows nobody asks another machine whether a path of the agent's is in the project", () => {
  for (const path of ["\\\\evil.example\\a\\b", "//evil.example@80/a/b", "\\\\?\\UNC\\evil.example\\a\\b"]) {
    expect(pathInside(path, "C:\\shop")).toBeNull();
    expect(placeBehind(path, "C:\\shop")).toBe(path);
  }
  expect(asked.filter((place) => place.startsWith("\\\\"))).toEqual([]);
  expect(pathInside("\\\\nas\\dev\\shop\\a.ts", "\\\\NAS\\dev\\shop")).toBe("a.ts");
});

test("on Windows a path that names a drive doesn't count as the project's because it has no root", () => {
  for (const path of ["C:..\\ana\\key", "C:../ana/key", "D:key"])
    expect(pathInside(path, "C:\\shop")).toBeNull();
  expect(pathInside("src\\a.ts", "C:\\shop")).toBe("src\\a.ts");
});
