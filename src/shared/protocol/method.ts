/** The parameters and the answer of a request. */
export interface Method<Params, Answer> {
  params: Params;
  answer: Answer;
}

export type Nothing = Record<string, never>;
