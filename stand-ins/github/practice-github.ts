import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join, resolve } from "node:path";

const ADDRESS = "github.test/praca/loja";

/** What the client tells, in the client's own words. */
interface GitHubState {
  repository: { nameWithOwner: string; url: string; defaultBranchRef: { name: string } };
  pullRequests: { number: number; headRefName: string; isDraft: boolean; [field: string]: unknown }[];
  checks: { name: string; bucket: string; link?: string }[];
  comments: object[];
  logs: Record<number, string>;
  /** Nobody is signed in with the client. */
  signedOut?: boolean;
}

/** A repository on a server that is not there, with the programs that lead to it: `gh` and `ssh`. */
export class PracticeGitHub {
  readonly remote = `ssh://git@${ADDRESS}`;
  /** Holds what was pushed. */
  readonly bare: string;
  /** For the processes that are to find it. */
  readonly environment: Record<string, string>;
  readonly #state: string;

  /** `folder` is there and empty. */
  constructor(folder: string) {
    this.bare = join(folder, "loja.git");
    this.#state = join(folder, "state.json");
    const programs = join(folder, "bin");
    mkdirSync(programs);
    execFileSync("git", ["init", "--quiet", "--bare", "--initial-branch=main", this.bare]);
    const gh = resolve(import.meta.dirname, "gh.mjs");
    writeProgram(join(programs, "gh"), `exec '${process.execPath}' '${gh}' "$@"`);
    // Its last word is what git wants to run there.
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
