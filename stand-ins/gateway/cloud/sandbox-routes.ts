/*
 * Answers the requests for cloud sessions by leading each route to a computer, its agent or a
 * record in memory. Three wrappers build on each other: the first finds the computer of the path,
 * the second also refuses a stopped one, and the third also compares the generation in the body.
 * Computers and environments live in maps, and their files on one disk, so closing stops the
 * agents before it deletes the folders. A session must be created before its other routes find it.
 */
import { join } from "node:path";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../../src/shared/text/json-values.ts";
import { badRequest } from "../refusal.ts";
import { type Answer, type Exchange, jsonBody, type Route, type Routes } from "../route.ts";
import { CloudComputer } from "./cloud-computer.ts";
import { grantedRepositories, PracticeDisk } from "./practice-repositories.ts";

const BASE = "/api/v1/sandbox";
const MAX_REPOSITORIES = 5;

const FORGOTTEN =
  "O gateway de prática só conhece as sessões deste início. / The practice gateway knows only the sessions of this start.";

interface CloudOptions {
  pace: number;
  /** Whether pull requests can be created. Their addresses don't exist. */
  opensPullRequests: boolean;
}

/**
 * The simulated service for cloud computers. Every session has a real folder with real clones, and an agent that
 * works there.
 */
export class PracticeCloud {
  readonly #options: CloudOptions;
  readonly #disk = new PracticeDisk();
  readonly #computers = new Map<string, CloudComputer>();
  readonly #environments = new Map<number, JsonRecord>();

  constructor(options: CloudOptions) {
    this.#options = options;
  }

  close(): void {
    for (const { agent } of this.#computers.values()) agent.stop();
    this.#disk.remove();
  }

  routes(): Routes {
    const route = (answer: Route["answer"]): Route => ({ credential: "account", answer });
    const session = (answer: (computer: CloudComputer, exchange: Exchange) => Answer) =>
      route((exchange) => {
        const computer = this.#computers.get(pieceOf(exchange, "sessions"));
        return computer ? answer(computer, exchange) : refused(404, "session_not_found", FORGOTTEN);
      });
    /** For requests that need a running computer. */
    const awake = (answer: (computer: CloudComputer, exchange: Exchange) => Answer) =>
      session((computer, exchange) =>
        computer.isStopped
          ? refused(409, "session_not_running", "the session is stopped", true)
          : answer(computer, exchange),
      );
    /** For changes, which must contain the number of the computer's present start. */
    const current = (answer: (computer: CloudComputer, exchange: Exchange, body: JsonRecord) => Answer) =>
      awake((computer, exchange) => {
        // Read once here and handed on, so handlers of changes get the body as their third
        // argument.
        const body = jsonBody(exchange);
        // After a suspend and a resume the computer has generation 2, so a change that still
        // carries 1 gets a 409. The comparison is strict: the text "2" doesn't match the number 2.
        return body.assignment_generation === computer.generation
          ? answer(computer, exchange, body)
          : refused(409, "assignment_generation_changed", "the session was started anew", true);
      });
    const harness = `${BASE}/sessions/*/coding-harness`;
    const github = `${BASE}/sessions/*/github`;
    // A star in a path marks the piece that the handler takes out with pieceOf().
    return {
      [`GET ${BASE}/sessions`]: route(() => ({
        json: [...this.#computers.values()].map((computer) => computer.record()),
      })),
      [`POST ${BASE}/sessions`]: route((exchange) => this.#create(jsonBody(exchange))),
      [`GET ${BASE}/sessions/*`]: session((computer) => ({ json: computer.record() })),
      [`POST ${BASE}/sessions/*/environment-setup`]: session((computer) => setUp(computer)),

      [`GET ${BASE}/environments`]: route(() => ({
        json: { max_repositories: MAX_REPOSITORIES, environments: [...this.#environments.values()] },
      })),
      [`POST ${BASE}/environments`]: route((exchange) =>
        this.#saveEnvironment(Math.max(0, ...this.#environments.keys()) + 1, jsonBody(exchange)),
      ),
      [`PUT ${BASE}/environments/*`]: route((exchange) =>
        this.#saveEnvironment(Number(pieceOf(exchange, "environments")), jsonBody(exchange)),
      ),
      [`DELETE ${BASE}/environments/*`]: route((exchange) => {
        // An unknown id is answered with 204 too. Computers that were created from the environment
        // keep its id and their copy of the script.
        this.#environments.delete(Number(pieceOf(exchange, "environments")));
        return { status: 204 };
      }),

      [`GET ${BASE}/github/oauth/connections`]: route(() => ({ json: { connection: connection() } })),
      [`POST ${BASE}/github/repositories/refresh`]: route(() => ({
        json: { repositories: grantedRepositories() },
      })),
      [`POST ${BASE}/github/oauth/intents`]: route(() =>
        refused(
          409,
          "practice_only",
          "O gateway de prática não conecta contas; há dois repositórios de prática. / The practice gateway connects no accounts; there are two practice repositories.",
        ),
      ),

      [`GET ${github}/repositories`]: session((computer) => ({
        json: { max_repositories: MAX_REPOSITORIES, repositories: computer.clones() },
      })),
      [`PUT ${github}/repositories/*`]: current((computer, exchange, { ref }) => {
        // The first request for a repository creates it on the disk. A piece that is no number
        // becomes NaN, which matches no repository and leads to the 404.
        const repository = this.#disk.repository(Number(pieceOf(exchange, "repositories")));
        if (!repository) return refused(404, "repository_not_found", "no such repository");
        // Without a ref, clone() takes main. Undefined comes back when the branch doesn't exist,
        // which is answered with 422 and the name of the field, unlike the 404 for an unknown
        // repository.
        const clone = computer.clone(repository, asString(ref) ?? undefined);
        return clone ? { json: clone } : invalid(["body", "ref"], `no branch ${ref}`);
      }),
      [`DELETE ${github}/repositories/*`]: current((computer, exchange) => {
        // The wrapper has already compared the generation, so this DELETE needs a body as well.
        // Dismissing a repository that isn't cloned also gives 204.
        computer.dismiss(Number(pieceOf(exchange, "repositories")));
        return { status: 204 };
      }),
      [`POST ${github}/push`]: current((computer, _, { branch, checkout_path }) =>
        computer.push(checkout_path, str(branch))
          ? { json: {} }
          : refused(404, "repository_not_found", "no such checkout"),
      ),
      [`POST ${github}/pull-request`]: awake((computer, exchange) =>
        this.#openPullRequest(computer, jsonBody(exchange)),
      ),

      [`POST ${harness}/suspend`]: session((computer) => {
        // Built on the wrapper that accepts stopped computers, so a repeated suspend is answered
        // like the first. The resume route needs the same, or it could never reach the computer it
        // has to start.
        computer.suspend();
        return { json: computer.record() };
      }),
      [`POST ${harness}/resume`]: session((computer) => {
        computer.resume();
        return { json: {} };
      }),
      [`GET ${harness}/event`]: awake((computer) => ({ live: (signal) => computer.events(signal) })),
      [`GET ${harness}/session`]: awake(({ agent }) => ({ json: agent.list() })),
      [`POST ${harness}/session`]: awake(({ agent }) => ({ json: { id: agent.begin() } })),
      [`GET ${harness}/session/status`]: awake(({ agent }) => ({ json: agent.status() })),
      [`GET ${harness}/session/*/message`]: awake(({ agent }, exchange) => {
        const messages = agent.messages(pieceOf(exchange, "session"));
        const limit = Number(exchange.url.searchParams.get("limit") ?? 0);
        // A negative start counts from the end: with 5 messages, a limit of 2 gives the fourth and
        // fifth. Without a limit the start is 0 and the whole list is returned; a limit that is no
        // number becomes NaN, which slice() also treats as 0.
        return messages ? { json: messages.slice(-limit) } : unknownConversation();
      }),
      [`POST ${harness}/session/*/prompt_async`]: awake(({ agent }, exchange) => {
        const { parts, model } = jsonBody(exchange);
        // Takes the text of the first part; further parts are not read.
        const text = str(asRecord(asArray(parts)?.[0])?.text);
        if (!text || !asString(model)) throw badRequest("a prompt needs a text and a model");
        // Doesn't wait for the answer, which arrives over the event route. The 204 just says that
        // the prompt was taken; false means that the agent has no such conversation.
        const isTaken = agent.prompt(pieceOf(exchange, "session"), text, str(model));
        return isTaken ? { status: 204 } : refused(502, "coding_harness_upstream_error", "the agent failed");
      }),
      [`POST ${harness}/session/*/abort`]: awake(({ agent }, exchange) => {
        // The answer is true even if the conversation is unknown or idle, since abort() reports
        // nothing.
        agent.abort(pieceOf(exchange, "session"));
        return { json: true };
      }),
    };
  }

  /**
   * Refuses before it creates anything, because the constructor of CloudComputer makes the folder
   * at once.
   */
  #create(body: JsonRecord): Answer {
    const sessionId = str(body.session_id);
    // The id becomes the name of a folder below, so dots, slashes and an empty id are refused.
    if (!/^[\w-]{1,100}$/.test(sessionId)) throw badRequest("session_id is no id");
    if (!asString(body.coding_harness_model)) throw badRequest("coding_harness_model is missing");
    // Zero stands for no environment: it passes the check below and becomes undefined in the
    // options. A number that isn't in the map is refused with 404.
    const environmentId = Number(body.environment_id ?? 0);
    const environment = this.#environments.get(environmentId);
    if (environmentId && !environment) return refused(404, "environment_not_found", "no such environment");
    // Copies the script as it is now, so a later change of the environment doesn't reach this
    // computer.
    const computer = new CloudComputer({
      sessionId,
      folder: join(this.#disk.root, "computers", sessionId),
      pace: this.#options.pace,
      environmentId: environmentId || undefined,
      setupScript: asString(environment?.setup_script) ?? undefined,
    });
    this.#computers.set(sessionId, computer);
    return { status: 201, json: { session: computer.record() } };
  }

  /**
   * Serves both creating and changing. For a new environment the route passes the highest id plus
   * one: 1 for the first, and 4 when 1 and 3 exist. A PUT with an unknown id creates that
   * environment.
   */
  #saveEnvironment(id: number, body: JsonRecord): Answer {
    const before = this.#environments.get(id);
    const now = new Date().toISOString();
    // Later spreads win: defaults, the earlier record, the request, and last the fields that a
    // request can't set. A PUT that holds just a new script therefore keeps the other fields, and
    // an environment_id in the body can't replace the one in the path.
    const environment = {
      network_access: "package_managers",
      created_at: now,
      ...before,
      ...body,
      ...{ environment_id: id, created_by_user_id: "practice", updated_at: now },
    };
    this.#environments.set(id, environment);
    return { json: environment };
  }

  #openPullRequest(computer: CloudComputer, body: JsonRecord): Answer {
    if (!this.#options.opensPullRequests) {
      return refused(
        409,
        "practice_only",
        "O gateway de prática enviou a branch, mas não abre pull requests. / The practice gateway pushed the branch, but opens no pull requests.",
      );
    }
    // The body is used twice: checkout_path finds the clone, while branch and base go into its
    // record. An unknown clone and one without a push both give undefined, and so the same 409.
    const url = computer.openPullRequest(body.checkout_path, body);
    return url ? { json: { url } } : refused(409, "nothing_pushed", "the branch was not pushed");
  }
}

/** The part of the path after `before`. */
function pieceOf({ url }: Exchange, before: string): string {
  // Compares whole pieces, so "session" doesn't match "sessions": in
  // sessions/a/coding-harness/session/b/message they lead to b and a. Decoding after the split
  // keeps an encoded slash inside its piece. If the word is absent, the index is 0, which is the
  // empty piece before the first slash.
  const pieces = url.pathname.split("/");
  return decodeURIComponent(pieces[pieces.lastIndexOf(before) + 1] ?? "");
}

/** The setup script isn't run, since the computer is only a folder of the gateway's machine. */
function setUp(computer: CloudComputer): Answer {
  // A computer without a script stays at null and is answered with success, since there was
  // nothing to run. One with a script goes from pending to failed, and a repeated request gives
  // the same result.
  computer.setup = computer.setup ? "failed" : null;
  if (!computer.setup) return { json: { status: "succeeded", exit_code: 0, detail: null } };
  const detail = "O gateway de prática não executa scripts. / The practice gateway runs no scripts.";
  return { json: { status: "failed", exit_code: null, detail } };
}

/**
 * Taken once when the module loads, so each answer gives the same time for the last
 * synchronisation.
 */
const readAt = new Date().toISOString();

const connection = () => ({
  github_login: "pratica",
  github_user_id: 1,
  scopes: "repo",
  synced_at: readAt,
  token_invalid_at: null,
  repositories: grantedRepositories(),
});

/**
 * Here detail is one object with a code. The wrappers set retryable for a stopped computer and a
 * changed generation, where the same change can succeed after a resume or with the present number.
 */
const refused = (status: number, code: string, message: string, retryable = false): Answer => ({
  status,
  json: { detail: { code, message, retryable } },
});

/**
 * Here detail is a list, and loc leads to the faulty field, such as body and then ref. Clients
 * must tell this form from the single object of refused().
 */
const invalid = (loc: string[], msg: string): Answer => ({ status: 422, json: { detail: [{ loc, msg }] } });

const unknownConversation = () => refused(404, "conversation_not_found", "no such conversation");
