import * as dbus from "@jellybrick/dbus-next";
import type { Bus } from "./bus.ts";

/** Shows a number on the application's launcher, on desktops that support it. */
export async function showBadge(
  session: Promise<Bus | undefined>,
  name: string,
  count: number,
): Promise<void> {
  const bus = await session;
  const entry = name.toLowerCase().replace(/\s+/g, "-");
  const values = {
    count: new dbus.Variant("x", BigInt(count)),
    "count-visible": new dbus.Variant("b", count > 0),
  };
  bus?.signal("/", "com.canonical.Unity.LauncherEntry.Update", "sa{sv}", [
    `application://${entry}.desktop`,
    values,
  ]);
}
