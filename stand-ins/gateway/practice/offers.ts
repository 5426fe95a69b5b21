/*
 * Turns a list of demonstrations into rounds, one for each offer that the request's tools allow. A
 * round holds a question and then the guarded steps of all offers; where a guard fails, the step
 * returns undefined and is skipped. The choices are read back from the finished question steps
 * each time, so nothing has to be stored between requests.
 */
import { browsingSteps } from "./browsing.ts";
import { reviewSteps } from "./delegation.ts";
import type { Dialogue } from "./dialogue.ts";
import type { Language } from "./language.ts";
import { planningSteps } from "./planning.ts";
import { answerIn, type Done, questionStep, type Say, type Step } from "./step.ts";

interface Offer {
  label: string;
  /** The tool that the demonstration needs. */
  tool: string;
  steps: Step[];
}

/** Offers further demonstrations, one at a time, until the person declines. */
export function offerSteps(say: Say, dialogue: Dialogue): Step[] {
  const { tools } = dialogue;
  const offers = offersOf(say, dialogue).filter(({ tool }) => tools.some(({ name }) => name === tool));
  const enough = say("Por hoje chega", "That's enough for now");
  // Knows the questions made here by identity, so that answers ignores other question steps that
  // ran earlier in the turn.
  const asks = new Set<Step>();
  const answers = (done: readonly Done[]) =>
    done.filter(({ step }) => asks.has(step)).map(({ output }) => answerIn(output));
  return offers.flatMap((_, index) => {
    const ask: Step = {
      ...questionStep(say, tools, { question: "", options: [] }),
      args(done) {
        const seen = answers(done);
        const left = offers.filter(({ label }) => !seen.includes(label));
        // An answer that is no offer's label, such as declining or free text, stops the later
        // questions. The guards below then match nothing either.
        if (!seen.every((answer) => offers.some(({ label }) => label === answer))) return undefined;
        const question = say("O que mais você quer ver?", "What else would you like to see?");
        return questionStep(say, tools, {
          question,
          options: [...left.map(({ label }) => label), enough],
        }).args(done);
      },
      // Rounds that lead to a further question say nothing here; the closing hint comes when the
      // person declines or in the last round.
      tell: ({ output }) =>
        answerIn(output) === enough || index === offers.length - 1
          ? say(
              "Conectores, plugins, habilidades, hosts remotos e a nuvem ligam-se em Ajustes.",
              "Connectors, plugins, skills, remote hosts and the cloud are turned on in the settings.",
            )
          : "",
    };
    asks.add(ask);
    const shown = offers.flatMap(({ label, steps }) =>
      steps.map((step): Step => {
        // Compares with the newest answer only, so a demonstration chosen in an earlier round
        // doesn't run again.
        return { ...step, args: (done) => (answers(done).at(-1) === label ? step.args(done) : undefined) };
      }),
    );
    return [ask, ...shown];
  });
}

function offersOf(say: Say, { origin }: Dialogue): Offer[] {
  const way = say("Pedido -> Mudança -> Commit", "Request -> Change -> Commit");
  const prompt = say("liste os arquivos", "list the files");
  const page: Offer = {
    label: say("Uma página no navegador", "A page in the browser"),
    tool: "browser_use",
    steps: [
      ...browsingSteps(say, { act: "visit", url: `${origin}/example` }),
      ...browsingSteps(say, { act: "fill", name: say("Nome", "Name"), text: "Ana" }),
    ],
  };
  return [
    {
      label: say("Um desenho no quadro", "A drawing on the whiteboard"),
      tool: "whiteboard_apply",
      steps: planningSteps(say, { act: "draw", way }),
    },
    ...(origin ? [page] : []),
    {
      label: say("Um subagente que revisa", "A subagent that reviews"),
      tool: "subagent_run",
      steps: reviewSteps(say, {
        ...{ kind: "review", language: say("pt", "en") as Language },
        ...{ subject: "", agents: 1, background: false },
      }).map((step) => ({
        ...step,
        // Replaces the arguments that reviewSteps made, so the subject passed above isn't used.
        args: () => ({ agent: "pr-review", assignment: say("Liste os arquivos", "List the files") }),
      })),
    },
    {
      label: say("Uma tarefa agendada para daqui a um minuto", "A task scheduled in one minute"),
      tool: "schedule_create",
      steps: planningSteps(say, { act: "schedule", prompt, minutes: 1 }),
    },
  ];
}
