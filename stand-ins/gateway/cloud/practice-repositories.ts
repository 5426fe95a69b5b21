/*
 * Makes real git repositories in a temporary folder and runs the git commands of the simulated
 * computers. The folder and each repository are made on first use and remembered; removing the
 * disk deletes the files and forgets both, so a later use starts afresh. A repository comes from a
 * draft folder, whose files are committed and then cloned into a bare one.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

const OWNER = "pratica";

/** The repositories of the practice account, which are folders on this machine. */
const REPOSITORIES = [
  {
    id: 101,
    name: "loja",
    files: {
      "README.md": "# Loja\n\nUma loja de prática. / A shop to practise with.\n",
      "src/preco.txt": "Preço: 10\n",
    },
  },
  {
    id: 102,
    name: "relatorios",
    files: {
      "README.md": "# Relatórios\n\nTotais por mês. / Totals by month.\n",
      "marco.csv": "dia;total\n",
    },
  },
];

export interface PracticeRepository {
  id: number;
  name: string;
  /** The bare repository that clones push to. */
  bare: string;
}

/** The folder for cloud computers and repositories. It is created when first needed, and deleted with the gateway. */
export class PracticeDisk {
  #root: string | undefined;
  readonly #repositories = new Map<number, PracticeRepository>();

  /**
   * Kept as one function, because process.off() must get the same function that once() got.
   */
  readonly #remove = () => this.remove();

  get root(): string {
    if (!this.#root) {
      this.#root = mkdtempSync(join(tmpdir(), "practice-cloud-"));
      // Covers a process that ends without a call of remove(). Only synchronous work is still done
      // at exit, which is why remove() uses rmSync.
      process.once("exit", this.#remove);
    }
    return this.#root;
  }

  repository(id: number): PracticeRepository | undefined {
    const known = this.#repositories.get(id);
    const wanted = REPOSITORIES.find((candidate) => candidate.id === id);
    // Serves two cases: a repository that was already made, and an id that isn't in the list, for
    // which known is undefined.
    if (known || !wanted) return known;
    const made = { id, name: wanted.name, bare: join(this.root, "github", `${wanted.name}.git`) };
    makeRepository(made.bare, wanted.files);
    // Remembered after git has succeeded, so a failed attempt isn't taken for a finished
    // repository.
    this.#repositories.set(id, made);
    return made;
  }

  remove(): void {
    process.off("exit", this.#remove);
    if (this.#root) rmSync(this.#root, { recursive: true, force: true, maxRetries: 5 });
    this.#root = undefined;
    this.#repositories.clear();
  }
}

/** The account's repositories, in the form of the service's list. */
export const grantedRepositories = () =>
  REPOSITORIES.map(({ id, name }) => ({
    repository_id: id,
    owner: OWNER,
    repository: name,
    private: false,
    default_branch: "main",
  }));

function makeRepository(bare: string, files: Record<string, string>): void {
  const draft = `${bare}-draft`;
  // Comes before git init, which runs inside the draft: creating the folders of the files also
  // creates the draft itself.
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(draft, name)), { recursive: true });
    writeFileSync(join(draft, name), text);
  }
  git(draft, "init", "--quiet", "--initial-branch=main");
  commitAll(draft, "Primeira versão");
  git(draft, "clone", "--quiet", "--bare", ".", bare);
  rmSync(draft, { recursive: true });
}

export function commitAll(folder: string, message: string): void {
  git(folder, "add", "--all");
  // Git ends with an error when there is nothing to commit, and git() would throw. The status is
  // empty for a folder without changes.
  if (git(folder, "status", "--porcelain") !== "") git(folder, "commit", "--quiet", "-m", message);
}

/** Runs git without the configuration of this machine's user; returns its output. */
export function git(folder: string, ...words: string[]): string {
  // A commit needs a name and an address, and the user's configuration, where git would look for
  // them, is switched off below.
  const identity = ["-c", "user.name=Agente na nuvem", "-c", "user.email=agent@example.test"];
  const env = { ...process.env, GIT_CONFIG_GLOBAL: "/dev/null", GIT_CONFIG_NOSYSTEM: "1" };
  // Blocks until git ends, and throws when its exit code isn't 0. No shell is involved, so each
  // word reaches git unchanged.
  const output = execFileSync("git", [...identity, ...words], {
    cwd: folder,
    env,
    encoding: "utf8",
    stdio: ["ignore", "pipe", "pipe"],
  });
  // Removes the final line break, so that callers can compare the output with a branch name or an
  // empty text.
  return output.trim();
}
