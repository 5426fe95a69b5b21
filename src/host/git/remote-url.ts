import type { GitHubRemote } from "../../shared/git/repo-info.ts";

const GITHUB_HOST = "github.com";
// GitHub's SSH server on the port of HTTPS, for networks that block other ports.
const GITHUB_SSH_OVER_HTTPS_HOST = "ssh.github.com";
const SCP_FORM = /^(?:[^@/]+@)?([^:/]+):([^/].*)$/;
const NAME = /^[A-Za-z0-9_.-]+$/;

/** The owner, repository and web address for a remote's URL, on any server. */
export function readGitHubRemoteUrl(raw: string): GitHubRemote | null {
  const scp = raw.includes("://") ? null : SCP_FORM.exec(raw);
  const url = parseUrl(scp ? `ssh://${scp[1]}/${scp[2]}` : raw);
  if (!url || !["https:", "http:", "ssh:", "git:"].includes(url.protocol)) return null;
  const [owner = "", repository = "", ...rest] = url.pathname
    .replace(/^\//, "")
    .replace(/\.git\/?$/, "")
    .split("/");
  if (rest.length > 0 || !NAME.test(owner) || !NAME.test(repository)) return null;
  return { owner, repository, url: `https://${webHost(url)}/${owner}/${repository}` };
}

function webHost(url: URL): string {
  if (url.protocol === "https:") return url.host;
  const isGitHub = url.protocol === "ssh:" && url.hostname.toLowerCase() === GITHUB_SSH_OVER_HTTPS_HOST;
  return isGitHub ? GITHUB_HOST : url.hostname;
}

function parseUrl(text: string): URL | null {
  try {
    return new URL(text);
  } catch {
    return null;
  }
}
