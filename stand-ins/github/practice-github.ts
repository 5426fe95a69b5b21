import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join, resolve } from "node:path";

const ADDRESS = "github.test/praca/loja";

/** What the client prints, with the client's own field names. */
interface GitHubState {
  repository: { nameWithOwner: string; url: string; defaultBranchRef: { name: string } };
  pullRequests: { number: number; headRefName: string; isDraft: boolean; [field: string]: unknown }[];
  checks: { name: string; bucket: string; link?: string }[];
  comments: object[];
  logs: Record<number, string>;
  /** The client isn't signed in. */
  signedOut?: boolean;
}

/** A repository on a simulated server, with the `gh` and `ssh` programs that reach it. */
export class PracticeGitHub {
  readonly remote = `ssh://git@${ADDRESS}`;
  /** The repository that receives pushes. */
  readonly bare: string;
  /** The environment for processes that use the simulated server. */
  readonly environment: Record<string, string>;
  readonly #state: string;

  /** `folder` must exist and be empty. */
  constructor(folder: string) {
    this.bare = join(folder, "loja.git");
    this.#state = join(folder, "state.json");
    const programs = join(folder, "bin");
    mkdirSync(programs);
    execFileSync("git", ["init", "--quiet", "--bare", "--initial-branch=main", this.bare]);
    const gh = resolve(import.meta.dirname, "gh.mjs");
    writeProgram(join(programs, "gh"), `exec '${process.execPath}' '${gh}' "$@"`);
    // The last argument is the command that git wants to run on the server.
    writeProgram(join(programs, "ssh"), `for word; do :; done; exec \${word%% *} '${this.bare}'`);
    this.environment = {
      PATH: [programs, process.env.PATH].join(delimiter),
      GIT_SSH_COMMAND: `'${join(programs, "ssh")}'`,
      GIT_SSH_VARIANT: "simple",
      PRACTICE_GITHUB_STATE: this.#state,
    };
    const repository = {
      nameWithOwner: "praca/loja",
      url: `https://${ADDRESS}`,
      defaultBranchRef: { name: "main" },
    };
    this.#write({ repository, pullRequests: [], checks: [], comments: [], logs: {} });
  }

  get state(): GitHubState {
    return JSON.parse(readFileSync(this.#state, "utf8"));
  }

  change(state: Partial<GitHubState>): void {
    this.#write({ ...this.state, ...state });
  }

  #write(state: GitHubState): void {
    writeFileSync(this.#state, JSON.stringify(state));
  }
}

function writeProgram(path: string, script: string): void {
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
}
