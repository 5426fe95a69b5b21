/** The exchange that an error came from. */
export interface HTTPMeta {
  request: Request;
  response: Response;
  /** The answer's body as text. */
  body: string;
}

/** Base of every error that an answer of the gateway became. Its exchange is readable, but not shown when the error is logged. */
export class SDKError extends Error {
  readonly statusCode: number;
  readonly #httpMeta: HTTPMeta;

  constructor(message: string, httpMeta: HTTPMeta) {
    super(message);
    this.name = "SDKError";
    this.statusCode = httpMeta.response.status;
    this.#httpMeta = httpMeta;
  }

  get httpMeta(): HTTPMeta {
    return this.#httpMeta;
  }

  get request(): Request {
    return this.#httpMeta.request;
  }

  get response(): Response {
    return this.#httpMeta.response;
  }

  get body(): string {
    return this.#httpMeta.body;
  }
}
