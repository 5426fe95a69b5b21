/*
 * Supplies the skills that are built into the program as ready `DiscoveredSkill` records, with no
 * file behind them. `builtinSkills` calls `builtins`, which picks the Portuguese or English text
 * of each entry through `t`, and adds the fields that discovery expects. The texts are chosen anew
 * at each call, so a change of language shows up the next time skills are looked for. `findSkills`
 * is the caller here: it subtracts the number of entries from its limit and returns them apart
 * from the skills it found.
 */
import { t } from "../../shared/language/ui-language.ts";
import type { DiscoveredSkill } from "./skill.ts";

/**
 * The part of a skill that differs from one entry to the next; `builtinSkills` fills in the rest
 * with the same values for all.
 */
interface BuiltinSkill {
  /**
   * Not translated, because the id is built from it and has to stay the same in both languages. It
   * must be unique in the list. `nameRules` also reserves it, ignoring case, so a "claude-sync"
   * skill of that name is dropped.
   */
  name: string;
  description: string;
  /**
   * The full Markdown text of the skill, held in memory, which is why `directory` is empty in the
   * record.
   */
  manifest: string;
}

/** The skills that come with the product, in the present language. */
export function builtinSkills(presentationOrder: number): DiscoveredSkill[] {
  // The index becomes a four-digit text, so the third entry gets "0002", and sorting as text keeps
  // the order of the list. `presentationOrder` is the same for all entries: with 5 roots and 2
  // plugins, the roots have 0 to 4, the plugin commands 5 and 6, and these skills 7.
  return builtins().map(({ name, description, manifest }, index) => ({
    id: `builtin/${name}`,
    ...{ name, baseName: name, displayName: name, description, manifest, directory: "" },
    ...{ source: "builtin", provider: "builtin", family: "builtin", scope: "builtin" },
    ...{ locationLabel: "builtin", presentationOrder, logicalPath: String(index).padStart(4, "0") },
  }));
}

/**
 * A function and not a plain array, because the manifests are constants declared further down: an
 * array built while the module loads would read them before they are initialised and throw. Each
 * entry takes one place from `MAX_SKILLS`, so three of them leave 509 of 512 for other skills. The
 * order here sets `logicalPath`.
 */
const builtins = (): BuiltinSkill[] => [
  {
    name: "plan",
    description: t(
      "Planejar antes de codar: explorar o código, esclarecer o pedido e apresentar um plano por etapas para aprovação.",
      "Plan before coding: explore the code, clarify the request, and present a step-by-step plan for approval.",
    ),
    manifest: t(PLAN_PT, PLAN_EN),
  },
  {
    name: "goal",
    description: t(
      "Registrar o objetivo do trabalho: critérios de sucesso verificáveis, restrições e o que fica fora do escopo.",
      "Record the goal of the work: verifiable success criteria, constraints, and what stays out of scope.",
    ),
    manifest: t(GOAL_PT, GOAL_EN),
  },
  {
    name: "grill-me",
    description: t(
      "Sabatina: perguntas difíceis, uma por vez, para achar os furos da sua ideia, plano ou código antes que a produção ache.",
      "Grilling session: hard questions, one at a time, to find the holes in your idea, plan, or code before production does.",
    ),
    manifest: t(GRILL_PT, GRILL_EN),
  },
];

/**
 * The steps build on each other: assumptions noted in step 2 go into the plan, where the person
 * can correct them before the approval that step 4 waits for. The text is a template literal, so a
 * backtick or a dollar sign with a brace would have to be escaped.
 */
const PLAN_EN = `# Plan

Turn the request into an implementation plan before you write any code.

## Process

1. Explore the relevant files first, and cite the real paths that you found.
2. Ask the questions whose answers would change the plan, one at a time. Where no question is needed, record the assumption instead.
3. Write the simplest plan that fulfils the request, in the format below.
4. Stop and wait for approval. Until then edit nothing and run no command that changes anything.

## Plan format

- **Context**: two to four sentences about how things stand today and what is wanted.
- **Approach**: one paragraph, and one line for each alternative that you rejected.
- **Steps**: numbered, each with the files it touches.
- **Verification**: the build and test commands to run, and what to check by hand.
- **Risks and out of scope**: what could go wrong, and what this plan leaves alone.

## Rules

- Assumptions are written into the plan, where they can be corrected.
- If, after approval, you find something that makes the plan wrong, stop and plan again with the user.
`;

/**
 * Has the same four steps, five plan parts and two rules as `PLAN_EN`. Nothing checks that the two
 * agree, so a change to one has to be made in the other by hand.
 */
const PLAN_PT = `# Planejar

Transforme o pedido em um plano de implementação antes de escrever qualquer código.

## Processo

1. Explore primeiro os arquivos relevantes e cite os caminhos reais que encontrou.
2. Faça as perguntas cujas respostas mudariam o plano, uma por vez. Onde não for preciso perguntar, registre a suposição.
3. Escreva o plano mais simples que atende ao pedido, no formato abaixo.
4. Pare e espere a aprovação. Até lá, não edite nada nem execute comandos que mudem alguma coisa.

## Formato do plano

- **Contexto**: de duas a quatro frases sobre como está hoje e o que se quer.
- **Abordagem**: um parágrafo, e uma linha para cada alternativa descartada.
- **Etapas**: numeradas, cada uma com os arquivos que toca.
- **Verificação**: os comandos de build e de teste a executar e o que conferir à mão.
- **Riscos e fora do escopo**: o que pode dar errado e o que este plano não toca.

## Regras

- As suposições ficam escritas no plano, onde podem ser corrigidas.
- Se, depois da aprovação, você encontrar algo que invalida o plano, pare e planeje de novo com o usuário.
`;

/**
 * The success criteria written at the start are what the final report goes through one by one, so
 * the first and last sections have to change together.
 */
const GOAL_EN = `# Goal

Turn the request into an explicit goal and treat it as a contract for the whole work.

## On receiving the request

Write and present:

- **Goal**: one sentence that names an end result, not an activity.
- **Success criteria**: two to five, each of which a command, a test or an observation can check. When one command decides them all, name it, and run it before you call the work done.
- **Constraints**: what must stay as it is.
- **Out of scope**: what this work will not do.
- **First step**: what you do next.

If you cannot draw verifiable criteria from the request, ask for what is missing, one question at a time.

## During the work

- Check your decisions against the contract.
- Say so as soon as the work drifts away from it.
- Put every change of scope in writing.

## At the end

Report criterion by criterion, each with its evidence.
`;

/**
 * Mirrors `GOAL_EN` section by section, including the limit of two to five criteria; keep the
 * numbers equal, or the skill would behave differently depending on the language.
 */
const GOAL_PT = `# Objetivo

Transforme o pedido em um objetivo explícito e trate-o como um contrato durante todo o trabalho.

## Ao receber o pedido

Escreva e apresente:

- **Objetivo**: uma frase que diz um resultado final, não uma atividade.
- **Critérios de sucesso**: de dois a cinco, cada um verificável por um comando, um teste ou uma observação. Quando um só comando decide todos, diga qual é e execute-o antes de dar o trabalho por pronto.
- **Restrições**: o que precisa continuar como está.
- **Fora do escopo**: o que este trabalho não fará.
- **Primeiro passo**: o que você faz em seguida.

Se o pedido não permitir critérios verificáveis, pergunte o que falta, uma pergunta por vez.

## Durante o trabalho

- Confira suas decisões com o contrato.
- Avise assim que o trabalho se afastar dele.
- Registre por escrito toda mudança de escopo.

## No fim

Relate critério por critério, cada um com sua evidência.
`;

/**
 * The angles are indented to stay inside step 3; without the indent they would end the numbered
 * list. Their order counts: there are seven, but the verdict comes after about six questions, so
 * the last ones are the likeliest to go unasked.
 */
const GRILL_EN = `# Grill me

The user wants their idea, plan or code attacked. Play a sceptical reviewer with long experience.

## Process

1. Clarify first what is on trial. If it is code of the project, read it before you begin.
2. Ask one question at a time, specific to the target and never generic.
3. Attack from these angles, in this order:
   - assumptions that nobody verified
   - edge cases and hostile inputs
   - partial failures
   - security and sensitive data
   - concurrency, scale and cost
   - operations: how a failure is noticed and undone
   - the simpler alternative
4. Press once on a vague answer. Acknowledge a good one in one line.
5. Record a real hole and move on.

## Verdict

After about six questions, when the angles are exhausted, or when the user asks, close with three parts:

- **What survived**
- **The holes**, the most severe first, each with its consequence
- **Recommendation**: proceed, adjust or rethink

## Rules

- Sceptical, and always respectful.
- Invent no problems.
`;

/**
 * Keeps the seven angles in the order of `GRILL_EN`, and the same indent under step 3.
 */
const GRILL_PT = `# Sabatina

O usuário quer que a ideia, o plano ou o código dele seja atacado. Faça o papel de um revisor cético e experiente.

## Processo

1. Esclareça primeiro o que está em julgamento. Se for código do projeto, leia-o antes de começar.
2. Faça uma pergunta por vez, específica para o alvo, nunca genérica.
3. Ataque por estes ângulos, nesta ordem:
   - suposições que ninguém verificou
   - casos de borda e entradas hostis
   - falhas parciais
   - segurança e dados sensíveis
   - concorrência, escala e custo
   - operação: como uma falha é notada e desfeita
   - a alternativa mais simples
4. Insista uma vez diante de uma resposta vaga. Reconheça uma boa resposta em uma linha.
5. Registre um furo real e siga em frente.

## Veredito

Depois de umas seis perguntas, quando os ângulos acabarem ou quando o usuário pedir, encerre com três partes:

- **O que resistiu**
- **Os furos**, do mais grave ao menos grave, cada um com sua consequência
- **Recomendação**: seguir, ajustar ou repensar

## Regras

- Ceticismo com respeito.
- Não invente problemas.
`;
