import { expect, test } from "vitest";
import { shownAddress } from "./addresses.ts";

test.each([
  ["http://localhost:8080/an%C3%A1lise/%E6%97%A5%E6%9C%AC.html", "localhost:8080/análise/日本.html"],
  // What could pass for another address, or isn't readable, stays as it is.
  ["https://example.com/a%20b%2Fc%E2%88%95%E2%80%AEx%FF", "example.com/a%20b%2Fc%E2%88%95%E2%80%AEx%FF"],
  ["https://www.bank.example.sign-in.shop-of-others.example/a", "…shop-of-others.example/a"],
  // Cut within its name, it would pass for "foreign-bank.example".
  ["https://a-foreign-bank.example/", "a-foreign-bank.example"],
  ["http://192.168.100.200:8080/", "http://192.168.100.200:8080/"],
  ["http://shop.others.example/", "…others.example/"],
])("%s is shown as %s", (url, shown) => {
  expect(shownAddress(url)).toBe(shown);
});

test("a site's whole name is shown where there is room for it", () => {
  const preview = "shop-git-main-joana.hosting.example";
  const shown = (room: number) => shownAddress(`https://${preview}/`, ({ length }) => length <= room);
  expect(shown(preview.length)).toBe(preview);
  expect(shown(preview.length - 1)).toBe("…hosting.example");
});
