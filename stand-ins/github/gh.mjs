// Simulates GitHub's command-line client for tests: one repository, whose state is stored in a file.
import { readFileSync, writeFileSync } from "node:fs";

const file = process.env.PRACTICE_GITHUB_STATE;
const state = JSON.parse(readFileSync(file, "utf8"));
const words = process.argv.slice(2);
/**
 * An absent option has index -1, so this gives words[0], such as "pr". That is why pr create looks
 * for --base with includes first.
 */
const after = (option) => words[words.indexOf(option) + 1];
const print = (value) => console.log(JSON.stringify(value));

const { repository } = state;
const [owner, name] = repository.nameWithOwner.split("/");
const commands = {
  "repo view": () => print(repository),
  "pr list": () => print(state.pullRequests.filter(({ headRefName }) => headRefName === after("--head"))),
  "pr checks": () => {
    print(state.checks);
    // Setting exitCode instead of exiting lets the printed checks reach the caller along with the
    // failure.
    if (state.checks.some(({ bucket }) => bucket === "fail")) process.exitCode = 1;
  },
  "pr create": () => {
    const number = state.pullRequests.length + 1;
    const url = `${repository.url}/pull/${number}`;
    // The newest request goes to the front, so pr list prints it first; numbers follow the count,
    // so with two stored the next is 3.
    state.pullRequests.unshift({
      ...{ number, url, state: "OPEN", isDraft: words.includes("--draft"), headRefName: after("--head") },
      baseRefName: words.includes("--base") ? after("--base") : repository.defaultBranchRef.name,
      headRepository: { name },
      headRepositoryOwner: { login: owner },
    });
    // Each call is a new process, so a later pr list finds the request only through the file.
    writeFileSync(file, JSON.stringify(state));
    console.log(url);
  },
  "run view": () => console.log(state.logs[words[2]] ?? ""),
};
const command = commands[words.slice(0, 2).join(" ")];
// Tested before any command runs, so a signed-out client leaves the state untouched.
if (state.signedOut) {
  console.error("To get started, please run:  gh auth login");
  process.exitCode = 4;
} else if (command) command();
else if (words[0] === "api") print(state.comments);
else {
  console.error(`unknown command "${words.join(" ")}"`);
  process.exitCode = 1;
}
