/** What one request of a page takes and answers. */
export interface Method<Params, Answer> {
  params: Params;
  answer: Answer;
}

export type Nothing = Record<string, never>;
