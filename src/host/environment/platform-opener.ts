import { spawn } from "node:child_process";

/** Opens a link with the system's program; false when that fails. The link is not checked. */
export function openExternalWithOpener(url: string, platform = process.platform): Promise<boolean> {
  const [command, ...words] = openerFor(platform);
  return new Promise<boolean>((done) => {
    const opener = spawn(command, [...words, url], { detached: true, stdio: "ignore" });
    opener.once("spawn", () => {
      opener.unref();
      done(true);
    });
    opener.once("error", () => done(false));
  }).catch(() => false);
}

function openerFor(platform: NodeJS.Platform): [command: string, ...words: string[]] {
  if (platform === "darwin") return ["open"];
  if (platform === "win32") return ["rundll32.exe", "url.dll,FileProtocolHandler"];
  return ["xdg-open"];
}
